/** Runs scripts of our own, each in a process of its own. */
export function ownNode() {
  // A Mac would show the program's own executable as a second program.
  const { helperExecPath = process.execPath } = process as { helperExecPath?: string }
  return {
    program: helperExecPath,
    // Or the executable would start the whole program once more.
    env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
  }
}
