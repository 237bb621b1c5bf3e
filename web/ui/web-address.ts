/** Web addresses as people type them, mostly without `https://`. */

/** `URL.canParse` needs Safari 17 or Chrome 120. */
export function parsedAddress(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}

const withProtocol = (typed: string) => (typed.includes('://') ? typed : `https://${typed}`)

/** Adds `https://` if it is missing. Returns an empty text for anything else, such as a mail address. */
export function webAddress(typed: string): string {
  const address = withProtocol(typed.trim())
  const url = parsedAddress(address)
  if (!url) return ''
  const { protocol, hostname, username } = url
  const isHostName = hostname.includes('.') || hostname.includes(':') || hostname === 'localhost'
  return /^https?:$/.test(protocol) && isHostName && !username ? address : ''
}
