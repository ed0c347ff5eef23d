/** What the promise answers, or `late` once the time is up. The promise itself goes on; its outcome is dropped. */
export async function withTimeLimit<Result, Late>(
  promise: Promise<Result>,
  milliseconds: number,
  late: () => Late,
): Promise<Result | Late> {
  const { promise: expired, resolve } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, milliseconds)
  try {
    return await Promise.race([promise, expired.then(late)])
  } finally {
    clearTimeout(timer)
  }
}
