const BYTES_A_SECOND = 32_000

/** The functions that a real project has deployed, with answers that show that they were reached. */
export async function answerEdgeFunction(
  name: string,
  headers: Headers,
  bytes: Buffer<ArrayBuffer>,
): Promise<Response> {
  if (name === 'embed-chunks') return Response.json({ ok: true })
  if (name === 'realtime-token') {
    return Response.json({ value: 'short-lived', expires_at: Date.now() / 1000 + 60, model: 'voice/small one' })
  }
  if (name === 'stt-proxy') {
    const form = await new Response(bytes, { headers }).formData().catch(() => new FormData())
    const audio = form.get('audio')
    if (!(audio instanceof File)) return Response.json({ error: 'No audio' }, { status: 400 })
    const seconds = Math.round(audio.size / BYTES_A_SECOND)
    const transcript = `The cloud heard ${seconds} seconds.`
    return Response.json({
      transcript,
      confidence: 1,
      language_code: 'en',
      duration_seconds: seconds,
      provider: 'stand-in',
    })
  }
  return Response.json({ error: `No function ${name}` }, { status: 404 })
}
