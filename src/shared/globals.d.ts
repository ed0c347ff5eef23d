/** The few facilities that every realm has, although no library of the language itself declares them. */
declare class URL {
  constructor(url: string)
  static canParse(url: string): boolean
  host: string
  hostname: string
  href: string
  readonly origin: string
  password: string
  pathname: string
  protocol: string
  username: string
}
declare class TextDecoder {
  constructor(label: string)
  decode(bytes: Uint8Array): string
}
