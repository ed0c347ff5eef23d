type InTurn = <Result>(work: () => Result | Promise<Result>) => Promise<Result>

/** A queue: what it is given runs one after the other. A failure is its giver's, and doesn't hold up the next. */
export function createQueue(): InTurn {
  let last: Promise<unknown> = Promise.resolve()
  return (work) => {
    const running = last.then(work)
    last = running.catch(() => {})
    return running
  }
}
