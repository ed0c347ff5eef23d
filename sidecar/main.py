"""Starts the speech engine of a development run, on the Node that comes with the dependencies."""

import os
import subprocess
import sys

ROOT = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
OWN_NODE = os.path.join(ROOT, "node_modules", "node", "bin", "node")
NODE = OWN_NODE if os.path.exists(OWN_NODE) else "node"
COMMAND = [NODE, os.path.join(ROOT, "speech-engine", "development.ts"), *sys.argv[1:]]

if os.name == "nt":
    sys.exit(subprocess.call(COMMAND))
os.execvp(NODE, COMMAND)
