/** The places of a shop as its owner lists them: tables, villas, seats at the bar. */

export const MAX_TICKET_NAMES = 200

/** One name a line, each once, as it was first written. */
export function parseTicketNames(text: string): string[] {
  const names = new Map<string, string>()
  for (const line of text.split('\n')) {
    const name = line.trim()
    if (name && !names.has(name.toLowerCase())) names.set(name.toLowerCase(), name)
  }
  return [...names.values()]
}

/** "Table 1" to "Table 12"; null when those are no numbers to count from one to the other. */
export function ticketSeries(prefix: string, from: number, to: number): string[] | null {
  const count = to - from + 1
  if (!Number.isInteger(from) || !Number.isInteger(to) || from < 0 || count < 1 || count > MAX_TICKET_NAMES) return null
  return Array.from({ length: count }, (_, index) => `${prefix.trim()} ${from + index}`.trim())
}
