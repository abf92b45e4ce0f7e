"""
Python runs this file first when the agent starts it among a folder's documents.

Whoever made the folder may have put a csv.py there, which Python would take for `import csv`. The user has
read and allowed a command, not that file. So an installed module comes before one of the folder, and code
without a script takes none from there. A script still finds what lies only beside it, as its helpers.py.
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


class InstalledFirst:
    @staticmethod
    def find_spec(name, path=None, target=None):
        found = PathFinder.find_spec(name) if path is None else None
        if not found or not os.path.realpath(found.origin or os.sep).startswith(folder):
            return None
        other = PathFinder.find_spec(name, installed)
        if other and other.loader:
            return other
        if sys.argv[0] in ("-c", "-m", "-", ""):
            reason = "%s is not installed. Only a script may import it from this folder." % name
            raise ModuleNotFoundError(reason, name=name)
        return None


sys.meta_path.insert(sys.meta_path.index(PathFinder), InstalledFirst)
