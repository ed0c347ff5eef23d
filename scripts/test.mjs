import { continueWith, prepareDependencies, prepareSystem, prepareWine } from './setup.mjs'

const names = process.argv.slice(2)

prepareDependencies()
if (names.length > 0) continueWith('test-named.mjs', names)
else {
  prepareSystem('test')
  prepareWine()
  continueWith('check.mjs', [])
}
