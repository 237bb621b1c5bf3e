/** Web addresses as people type them: most leave out how they begin. */

/** Nothing for what is no address. Safari has `URL.canParse` since 17, Chrome since 120. */
export function parsedAddress(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}

const complete = (typed: string) => (typed.includes('://') ? typed : `https://${typed}`)

/** With its `https://`, so that it can be opened; empty where somebody typed something else, such as a mail address. */
export function webAddress(typed: string): string {
  const address = complete(typed.trim())
  const url = parsedAddress(address)
  if (!url) return ''
  const { protocol, hostname, username } = url
  const isPlace = hostname.includes('.') || hostname.includes(':') || hostname === 'localhost'
  return /^https?:$/.test(protocol) && isPlace && !username ? address : ''
}
