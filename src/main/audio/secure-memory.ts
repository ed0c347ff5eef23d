/** Speech must not linger in memory: this overwrites it and never fails. */
export function secureZeroBuffer(buffer: Uint8Array | null | undefined): void {
  try {
    buffer?.fill(0)
  } catch {
    // A detached buffer holds nothing any more.
  }
}

/** Overwrites every chunk and empties the list. */
export function secureWipeAudioChunks(chunks: Uint8Array[]): void {
  for (const chunk of chunks) secureZeroBuffer(chunk)
  chunks.length = 0
}
