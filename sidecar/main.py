"""Starts the speech engine of a development run.

The engine is a separate program that isn't part of this tree. Until its source takes this file's
place, a small stand-in answers for it.
"""

import os
import subprocess
import sys

ROOT = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
OWN_NODE = os.path.join(ROOT, "node_modules", "node", "bin", "node")
NODE = OWN_NODE if os.path.exists(OWN_NODE) else "node"
COMMAND = [NODE, os.path.join(ROOT, "speech-engine", "main.ts"), *sys.argv[1:]]

if os.name == "nt":
    sys.exit(subprocess.call(COMMAND))
os.execvp(NODE, COMMAND)
