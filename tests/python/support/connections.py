"""SQL through the module that is shipped."""

import pyarrow as pa

from _core import VrelStorage

COUNT = pa.schema([pa.field("result", pa.int64(), nullable=False)])


class Connection:
    """Opens the database in a directory. `db` is the `VrelStorage`."""

    def __init__(self, directory, **options):
        self.db = VrelStorage(f"{directory}/main.vrel", **options)

    def sql(self, text):
        """Returns the rows of a query as a record batch, and the count of any other statement as an int."""
        schema, array = self.db._execute_arrow_ffi(text)
        batch = pa.RecordBatch._import_from_c(array, schema)
        self.db._free_arrow_ffi(schema, array)
        return batch[0][0].as_py() if batch.schema == COUNT else batch
