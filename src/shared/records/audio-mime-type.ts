/** The recordings that can be played and uploaded, by their file's extension. */
const AUDIO_MIME: Readonly<Record<string, string>> = {
  wav: 'audio/wav',
  webm: 'audio/webm',
  mp3: 'audio/mpeg',
  m4a: 'audio/x-m4a',
  aac: 'audio/aac',
  ogg: 'audio/ogg',
  flac: 'audio/flac',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
}

export function audioMimeType(path: string): string | undefined {
  const extension = /[^/\\]\.([^./\\]+)$/.exec(path)?.[1]?.toLowerCase()
  return extension !== undefined && Object.hasOwn(AUDIO_MIME, extension) ? AUDIO_MIME[extension] : undefined
}
