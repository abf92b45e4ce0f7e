"""
Python runs this file first when the agent starts it among a folder's documents.

Whoever made the folder may have put a csv.py there, which Python would take for `import csv`. The user has
read and allowed a command, not that file. So an installed module comes before one of the folder, and only a
script of the folder takes any from there, as its helpers.py. An installed package takes none for it, such as the
lxml without which it can also do.
"""

import os
import sys
from importlib.machinery import PathFinder

# The computer may have a file of this name, too, which knows where its packages are.
others = [entry for entry in sys.path if entry != os.path.dirname(__file__)]
replaced = PathFinder.find_spec(__name__, others)
if replaced and replaced.loader:
    replaced.loader.exec_module(sys.modules[__name__])

# The folder itself is added only afterwards.
installed = list(sys.path)
folder = os.path.join(os.path.realpath(os.environ["DOCUMENTS_FOLDER"]), "")


def lies_there(path):
    return os.path.realpath(path or os.sep).startswith(folder)


def find_importer():
    frame = sys._getframe(2)
    while frame and "importlib" in frame.f_code.co_filename:
        frame = frame.f_back
    return frame and frame.f_globals.get("__file__")


class InstalledFirst:
    @staticmethod
    def find_spec(name, path=None, target=None):
        found = PathFinder.find_spec(name) if path is None else None
        if not found or not lies_there(found.origin):
            return None
        other = PathFinder.find_spec(name, installed)
        if other and other.loader:
            return other
        if sys.argv[0] in ("-c", "-m", "-", "") or (
            lies_there(sys.argv[0]) and not lies_there(find_importer())
        ):
            reason = "%s is not installed. Only a script may import it from this folder." % name
            raise ModuleNotFoundError(reason, name=name)
        return None


sys.meta_path.insert(sys.meta_path.index(PathFinder), InstalledFirst)
