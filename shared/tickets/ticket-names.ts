/** The shop's list of tables, villas or seats. */

export const MAX_TICKET_NAMES = 200

/** One name per line, without duplicates in any case. */
export function parseTicketNames(text: string): string[] {
  const names = new Map<string, string>()
  for (const line of text.split('\n')) {
    const name = line.trim()
    if (name && !names.has(name.toLowerCase())) names.set(name.toLowerCase(), name)
  }
  return [...names.values()]
}

/** "Table 1" to "Table 12"; null if the range is invalid. */
export function ticketSeries(prefix: string, from: number, to: number): string[] | null {
  const count = to - from + 1
  if (!Number.isInteger(from) || !Number.isInteger(to) || from < 0 || count < 1 || count > MAX_TICKET_NAMES) return null
  return Array.from({ length: count }, (_, index) => `${prefix.trim()} ${from + index}`.trim())
}
