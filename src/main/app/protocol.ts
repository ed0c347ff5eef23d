/** The program's own links, by which a browser comes back to it after a sign-in. */
export const PROTOCOL = 'vyra-voice'

export function findDeepLink(args: readonly string[]): string | undefined {
  return args.find((argument) => argument.startsWith(`${PROTOCOL}://`))
}
