import { continueWith, prepareDependencies, prepareSystem, prepareWine } from './setup.mjs'

prepareDependencies()
prepareSystem('test')
if (process.argv.includes('--windows') && !prepareWine()) process.exit(1)
continueWith('look-steps.mjs', process.argv.slice(2))
