/** Web addresses as people type them: most leave out how they begin. */

const complete = (typed: string) => (typed.includes('://') ? typed : `https://${typed}`)

/** Nothing for what leads to no website. */
export function webAddress(typed: string): string {
  const address = complete(typed.trim())
  if (!URL.canParse(address)) return ''
  const { protocol, hostname, username } = new URL(address)
  const isPlace = hostname.includes('.') || hostname.includes(':') || hostname === 'localhost'
  return /^https?:$/.test(protocol) && isPlace && !username ? address : ''
}
