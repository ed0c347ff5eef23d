import { loadForeignFunctions } from './foreign-functions.ts'

const NOT_YET = 1
const LOOK_EVERY_MS = 1000

let library: ReturnType<typeof bind> | undefined

/**
 * Starts a program on Linux whose output nobody wants. Node would first copy the map of all memory of this process,
 * which does nothing else for ten milliseconds and more.
 */
export function runAside(program: string, values: string[], onEnd: (status: number) => void): void {
  library ??= bind()
  const { start, wait } = library
  const id = [0]
  const shell = ['sh', '-c', 'exec "$0" "$@" >/dev/null 2>&1', program, ...values, null]
  const environment = Object.entries(process.env).map(([name, value]) => `${name}=${value}`)
  const failure = start(id, '/bin/sh', null, null, shell, [...environment, null])
  if (failure) throw new Error(`${program} could not be started (${failure})`)
  const status = [0]
  const looking = setInterval(() => {
    if (wait(id[0], status, NOT_YET) === 0) return
    clearInterval(looking)
    onEnd(status[0] ?? 0)
  }, LOOK_EVERY_MS).unref()
}

function bind() {
  const library = loadForeignFunctions().load('libc.so.6')
  return {
    start: library.func(
      'int posix_spawn(_Out_ int *id, const char *path, void *actions, void *attributes, const char **values, const char **environment)',
    ),
    wait: library.func('int waitpid(int id, _Out_ int *status, int options)'),
  }
}
