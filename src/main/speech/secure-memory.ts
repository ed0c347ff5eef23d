/** Speech must not linger in memory: these overwrite it and never fail. */
export function secureZeroBuffer(buffer: Uint8Array | null | undefined): void {
  zero(buffer)
}

export function secureZeroFloat32Array(samples: Float32Array | null | undefined): void {
  zero(samples)
}

/** Overwrites every chunk and empties the list. */
export function secureWipeAudioChunks(chunks: (Uint8Array | Float32Array)[] | null | undefined): void {
  if (!Array.isArray(chunks)) return
  for (const chunk of chunks) zero(chunk)
  chunks.length = 0
}

function zero(values: Uint8Array | Float32Array | null | undefined): void {
  try {
    values?.fill(0)
  } catch {
    // A detached buffer holds nothing any more.
  }
}
