import type { Visitor } from './call.ts'

const BROWSERS = ['Edg', 'OPR', 'Firefox', 'Chrome', 'Safari']
const BROWSER_NAMES: Record<string, string> = { Edg: 'Edge', OPR: 'Opera' }
const SYSTEMS = ['Android', 'iPhone', 'iPad', 'Windows', 'Mac OS', 'Linux']

const IPV6_GROUPS = 8
const NETWORK_GROUPS = 4

/** Returns an IPv4 address as it is, and the network of an IPv6 address, since its owner can use any address there. */
export function networkOf(ip: string): string {
  if (!ip.includes(':') || ip.startsWith('::')) return ip
  // `::` stands for omitted zeros.
  const [first = [], last = []] = ip.split('::').map((part) => part.split(':'))
  const zeros = Array<string>(IPV6_GROUPS - first.length - last.length).fill('0')
  return [...first, ...zeros, ...last].slice(0, NETWORK_GROUPS).join(':')
}

/** Describes a browser as "Chrome · Windows", with part of its address. */
export function describeVisitor(userAgent: string, ip: string): Visitor {
  const browser = BROWSERS.find((name) => userAgent.includes(`${name}/`))
  const system = SYSTEMS.find((name) => userAgent.includes(name))
  const agent = [browser && (BROWSER_NAMES[browser] ?? browser), system].filter(Boolean).join(' · ')
  return { agent, ip: networkOf(ip.replace(/^::ffff:/, '')).replace(/[.:][^.:]*$/, '…') }
}
