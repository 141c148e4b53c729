import _core

print("Quorvane", _core.__version__)
