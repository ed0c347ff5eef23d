/**
 * What an installed engine's program runs: a Node whose first argument isn't a script. The engine lies
 * beside it in `_internal`, and starts its own workers by naming their script.
 */
const { createRequire } = require('node:module')
const { dirname, join } = require('node:path')

const engine = join(dirname(process.execPath), '_internal', 'speech-engine')
const script = process.argv[2]
const isWorker = Boolean(process.send) && script?.endsWith('.ts')
// As if Node itself had been given the script.
if (isWorker) process.argv.splice(1, 2, script)
const entry = isWorker ? script : join(engine, 'main.ts')
createRequire(entry)(entry)
