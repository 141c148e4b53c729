// Blobs and quantized vectors as a row group holds them. Code that copies rows from one group into another uses
// this form, so that no blob is read and stored again, and no vector loses precision a second time.
#pragma once

#include "base/arrow.h"
#include "base/file.h"
#include "data/schema.h"

namespace quorvane {

class BlobStore;

/// Returns a struct of one field, the descriptor, for blobs; fixed-size bytes for quantized vectors whose dimension is
/// known; and for every other column the type that it is read in.
TypePtr stored_type(const Column&);

/// Does what `to_stored_form` does for any column but one of blobs.
ArrayPtr quantize_vectors(const ArrayPtr&, const Column&, CallContext&);

/// Returns the values in the column's stored form, and an array that has that form already as it is.
/// Large blobs are written to the store. Throws if a vector cannot be quantized.
ArrayPtr to_stored_form(const ArrayPtr&, const Column&, const BlobStore&, Sync, CallContext&);

}  // namespace quorvane
