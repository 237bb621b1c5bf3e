import { closeSync, fsyncSync, openSync } from 'node:fs'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { openShopFile } from '../../server/opened-shop.ts'
import { programVersion } from '../../server/versions.ts'
import { sale } from './office.ts'

/** What was copied or loaded before would otherwise be written out, or cleared, in the time that counts. */
function settle(path: string): void {
  const file = openSync(path, 'r+')
  fsyncSync(file)
  closeSync(file)
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
}

/** Prints the time that the processor takes to start a shop's server and to take a sale: how busy the machine is changes little. */
export async function benchStart(path: string): Promise<void> {
  // A built program knows its version.
  programVersion()
  settle(path)
  const before = process.cpuUsage()
  const server = openShopFile(path, { mail: () => undefined })
  const headers = { authorization: `Bearer ${server.newOwnerKey()}` }
  const from = { actor: 'owner', deviceId: 'office', at: new Date().toISOString() }
  const body = JSON.stringify({ commands: [{ id: 'first', type: 'sale.complete', data: sale(), ...from }] })
  const { status } = await server.handle({ method: 'POST', url: '/api/commands', headers, body })
  if (status !== 200) throw new Error(`The first sale was refused (${status})`)
  const { user, system } = process.cpuUsage(before)
  console.log((user + system) / 1_000)
}
