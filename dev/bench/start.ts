import { openedShop } from '../../server/opened-shop.ts'
import { programVersion } from '../../server/versions.ts'
import { sale } from './office.ts'

/** Prints the time that the processor takes to start a shop's server and to take a sale: how busy the machine is changes little. */
export async function benchStart(path: string): Promise<void> {
  // A built program knows its version.
  programVersion()
  const before = process.cpuUsage()
  const server = openedShop(path, { mail: () => undefined })
  const headers = { authorization: `Bearer ${server.newOwnerKey()}` }
  const from = { actor: 'owner', deviceId: 'office', at: new Date().toISOString() }
  const body = JSON.stringify({ commands: [{ id: 'first', type: 'sale.complete', data: sale(), ...from }] })
  const { status } = await server.handle({ method: 'POST', url: '/api/commands', headers, body })
  if (status !== 200) throw new Error(`The first sale was refused (${status})`)
  const { user, system } = process.cpuUsage(before)
  console.log((user + system) / 1_000)
}
