interface Project {
  url: string
  serviceKey: string
}

/** Only the storage service itself removes a file together with its bytes. Answers how many went. */
export async function removeOwnerlessRecordings({ url, serviceKey }: Project): Promise<number> {
  const ask = async (method: string, path: string, body: unknown) => {
    const response = await fetch(`${url}${path}`, {
      method,
      headers: { apikey: serviceKey, authorization: `Bearer ${serviceKey}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    if (!response.ok) throw new Error(`${path} answers ${response.status}: ${await response.text()}`)
    return (await response.json()) as { name: string }[]
  }
  for (let removed = 0; ; ) {
    const found = await ask('POST', '/rest/v1/rpc/take_ownerless_recordings', {})
    if (found.length === 0) return removed
    const gone = await ask('DELETE', '/storage/v1/object/audio', { prefixes: found.map(({ name }) => name) })
    // Whatever can't be removed now would be found again at once.
    if (gone.length === 0) return removed
    removed += gone.length
  }
}
