/**
 * Takes keys and tokens out of a failure's text before it is logged or shown. Providers repeat them
 * in their answers, and the HTTP client names a header's value when it can't send it.
 */
export function withoutSecrets(text: string, secrets: (string | null | undefined)[]): string {
  const forms = secrets
    .filter((secret) => typeof secret === 'string' && secret.trim() !== '')
    .flatMap((secret) => [secret as string, (secret as string).trim()])
    .flatMap((secret) => [secret, encodeURIComponent(secret.toWellFormed()), JSON.stringify(secret).slice(1, -1)])
  return forms.reduce((safe, form) => safe.replaceAll(form, '***'), text)
}
