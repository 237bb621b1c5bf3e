import type { Visitor } from './call.ts'

const BROWSERS = ['Edg', 'OPR', 'Firefox', 'Chrome', 'Safari']
const BROWSER_NAMES: Record<string, string> = { Edg: 'Edge', OPR: 'Opera' }
const SYSTEMS = ['Android', 'iPhone', 'iPad', 'Windows', 'Mac OS', 'Linux']

/** Whoever has one address of the newer kind has a whole network of them. */
export const callerOf = (ip: string): string => (ip.startsWith('::') ? ip : ip.split(':').slice(0, 4).join(':'))

/** A browser as its owner would name it, "Chrome · Windows", and enough of its address to recognise a place. */
export function visitorOf(userAgent: string, ip: string): Visitor {
  const browser = BROWSERS.find((name) => userAgent.includes(`${name}/`))
  const system = SYSTEMS.find((name) => userAgent.includes(name))
  const agent = [browser && (BROWSER_NAMES[browser] ?? browser), system].filter(Boolean).join(' · ')
  return { agent, ip: ip.replace(/^::ffff:/, '').replace(/[.:][^.:]*$/, '…') }
}
