import { closeSync, fsyncSync, openSync } from 'node:fs'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { openShopFile } from '../../server/opened-shop.ts'
import { programVersion } from '../../server/versions.ts'
import { createSale } from './office.ts'

/** Otherwise the copied file would be written out, and old memory cleared, in the measured time. */
function flushDiskAndMemory(path: string): void {
  const file = openSync(path, 'r+')
  fsyncSync(file)
  closeSync(file)
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
}

/**
 * Prints the processor time in which a shop's server starts and takes a sale: it changes little with how busy the
 * machine is.
 */
export async function benchStart(path: string): Promise<void> {
  // Computed before the measurement, since a built program knows its version.
  programVersion()
  flushDiskAndMemory(path)
  const startUsage = process.cpuUsage()
  const server = openShopFile(path, { mail: () => undefined })
  const headers = { authorization: `Bearer ${server.newOwnerKey()}` }
  const origin = { actor: 'owner', deviceId: 'office', at: new Date().toISOString() }
  const body = JSON.stringify({ commands: [{ id: 'first', type: 'sale.complete', data: createSale(), ...origin }] })
  const { status } = await server.handle({ method: 'POST', url: '/api/commands', headers, body })
  if (status !== 200) throw new Error(`The first sale was refused (${status})`)
  const { user, system } = process.cpuUsage(startUsage)
  console.log((user + system) / 1_000)
}
