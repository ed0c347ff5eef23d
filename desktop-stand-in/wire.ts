/**
 * What crosses between the main process and a page: everything that a structured clone carries and
 * JSON doesn't gets a tag. Both functions are also sent into pages as text, so they use nothing
 * from outside themselves.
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
    if (typeof item === 'bigint') return { $: 'bigint', v: String(item) }
    if (typeof item === 'number' && !Number.isFinite(item)) return { $: 'number', v: String(item) }
    if (typeof item === 'function' || typeof item === 'symbol') throw new Error('An object could not be cloned.')
    if (typeof item !== 'object' || item === null) return item
    if (item instanceof Event) throw new Error('An object could not be cloned.')
    if (Array.isArray(item)) return item.map(pack)
    if (item instanceof Date) return { $: 'date', v: item.getTime() }
    if (item instanceof Map) return { $: 'map', v: [...item].map(pack) }
    if (item instanceof Set) return { $: 'set', v: [...item].map(pack) }
    if (item instanceof Error) return { $: 'error', v: item.message, name: item.name }
    if (item instanceof ArrayBuffer) return { $: 'buffer', v: toBase64(new Uint8Array(item)) }
    if (ArrayBuffer.isView(item)) {
      const type = item.constructor.name === 'Buffer' ? 'Uint8Array' : item.constructor.name
      return { $: 'view', type, v: toBase64(new Uint8Array(item.buffer, item.byteOffset, item.byteLength)) }
    }
    const entries = Object.entries(item).map(([key, member]) => [key, pack(member)])
    return '$' in item ? { $: 'object', v: entries } : Object.fromEntries(entries)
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
    switch (item.$) {
      case undefined:
        return Object.fromEntries(Object.entries(item).map(([key, member]) => [key, unpack(member)]))
      case 'undefined':
        return undefined
      case 'bigint':
        return BigInt(item.v)
      case 'number':
        return Number(item.v)
      case 'date':
        return new Date(item.v)
      case 'map':
        return new Map(unpack(item.v))
      case 'set':
        return new Set(unpack(item.v))
      case 'error':
        return Object.assign(new Error(item.v), { name: item.name })
      case 'buffer':
        return fromBase64(item.v).buffer
      case 'view': {
        const { buffer } = fromBase64(item.v)
        return new (globalThis as any)[item.type](buffer)
      }
      default:
        return Object.fromEntries(item.v.map(([key, member]: [string, unknown]) => [key, unpack(member)]))
    }
  }
  return unpack(JSON.parse(text))
}
