import type { Visitor } from './call.ts'

const BROWSERS = ['Edg', 'OPR', 'Firefox', 'Chrome', 'Safari']
const BROWSER_NAMES: Record<string, string> = { Edg: 'Edge', OPR: 'Opera' }
const SYSTEMS = ['Android', 'iPhone', 'iPad', 'Windows', 'Mac OS', 'Linux']

const GROUPS = 8
const OF_NETWORK = 4

/** Whoever has one address of the newer kind has a whole network of them. */
export function callerOf(ip: string): string {
  if (!ip.includes(':') || ip.startsWith('::')) return ip
  // Zeros in the middle may be left out.
  const [first = [], last = []] = ip.split('::').map((part) => part.split(':'))
  const zeros = Array<string>(GROUPS - first.length - last.length).fill('0')
  return [...first, ...zeros, ...last].slice(0, OF_NETWORK).join(':')
}

/** A browser as its owner would name it, "Chrome · Windows", and enough of its address to recognise a place. */
export function visitorOf(userAgent: string, ip: string): Visitor {
  const browser = BROWSERS.find((name) => userAgent.includes(`${name}/`))
  const system = SYSTEMS.find((name) => userAgent.includes(name))
  const agent = [browser && (BROWSER_NAMES[browser] ?? browser), system].filter(Boolean).join(' · ')
  return { agent, ip: callerOf(ip.replace(/^::ffff:/, '')).replace(/[.:][^.:]*$/, '…') }
}
