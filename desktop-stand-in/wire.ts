/**
 * What crosses between the main process and a page: JSON, and with a tag what that has no word for. Both functions are
 * also sent into pages as text, so they use nothing from outside themselves.
 */
export function encode(value: unknown): string {
  const toBase64 = (bytes: Uint8Array) => {
    const native = bytes as Uint8Array & { toBase64?(): string }
    if (native.toBase64) return native.toBase64()
    let text = ''
    for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
    return btoa(text)
  }
  const pack = (item: unknown): unknown => {
    if (item === undefined) return { $: 'undefined' }
    if (typeof item === 'function' || item instanceof Event) throw new Error('An object could not be cloned.')
    if (typeof item !== 'object' || item === null) return item
    if (Array.isArray(item)) return item.map(pack)
    if (item instanceof Error) return { $: 'error', v: item.message }
    if (item instanceof Uint8Array) return { $: 'bytes', v: toBase64(item) }
    return Object.fromEntries(Object.entries(item).map(([key, member]) => [key, pack(member)]))
  }
  return JSON.stringify(pack(value))
}

export function decode(text: string): any {
  const fromBase64 = (encoded: string) => {
    const native = Uint8Array as typeof Uint8Array & { fromBase64?(text: string): Uint8Array }
    return native.fromBase64 ? native.fromBase64(encoded) : Uint8Array.from(atob(encoded), (c) => c.charCodeAt(0))
  }
  const unpack = (item: any): any => {
    if (typeof item !== 'object' || item === null) return item
    if (Array.isArray(item)) return item.map(unpack)
    if (item.$ === 'undefined') return undefined
    if (item.$ === 'error') return new Error(item.v)
    if (item.$ === 'bytes') return fromBase64(item.v)
    return Object.fromEntries(Object.entries(item).map(([key, member]) => [key, unpack(member)]))
  }
  return unpack(JSON.parse(text))
}
