import { Observable, useSnapshot } from '../observable.ts'
import type { useExclusive } from './use-exclusive.ts'

class RunningWork extends Observable<{ names: readonly string[] }> {
  async run(name: string, work: () => Promise<void>): Promise<void> {
    const { names } = this.getState()
    if (names.includes(name)) return
    this.publish({ names: [...names, name] })
    try {
      await work()
    } finally {
      this.publish({ names: this.getState().names.filter((other) => other !== name) })
    }
  }
}

const running = new RunningWork({ names: [] })

/** Like `useExclusive`, for work that takes minutes: who looks at another page meanwhile finds it still running. */
export function useLastingWork(name: string): ReturnType<typeof useExclusive> {
  const { names } = useSnapshot(running)
  return { isBusy: names.includes(name), exclusively: (work) => running.run(name, work) }
}
