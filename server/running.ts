import type { EventEmitter } from 'node:events'
import { DAY_MS } from '../shared/core/time.ts'
import { manifest } from '../shared/plugins/l10n_id/manifest.ts'
import { createFileMailer, mailPath } from './mail.ts'
import { openShopFile } from './opened-shop.ts'
import type { ShopServer } from './server.ts'
import type { ExternalServices, Shop } from './shop.ts'
import { recordExpired } from './subjects/prepaid.ts'
import { exportYesterday } from './subjects/tax/tax-daily.ts'

const SECOND = 1_000
const MINUTE = 60_000
const HOUR = 60 * MINUTE
const TIDY_INTERVAL_MS = 600_000

/** Reports damage of the shop's file before a request meets it. */
export async function reportDamage({ findDamage, report }: Pick<Shop, 'findDamage' | 'report'>): Promise<void> {
  const damageText = await findDamage()
  if (damageText) report(damageText)
}

/**
 * Opens a shop with its recurring jobs, until the program or its HTTP server ends. Prints the owner's access key if the
 * shop has none, or if a new one was asked for.
 */
export function openServer(file: string, http: EventEmitter | null, services: ExternalServices): ShopServer {
  const server = openShopFile(file, {
    mail: createFileMailer(mailPath(file)),
    services,
    leaveOutDamaged: Boolean(process.env.LEAVE_OUT_DAMAGED),
  })
  /** Background work must not stop the server if it fails. */
  const reportingErrors = (work: () => unknown) => () => {
    try {
      work()
    } catch (error) {
      server.shop.report(error)
    }
  }
  const tidy = reportingErrors(server.tidy)
  const repeat = (work: () => void, everyMs: number) => setInterval(work, everyMs).unref()
  const readAhead = async () => {
    await server.shop.readAhead()
    await server.renewFigures().catch(server.shop.report)
    // Last, since both of them fail at a damaged row, and this tells how to repair it.
    await reportDamage(server.shop)
  }
  readAhead().catch(server.shop.report)
  // Reads `server.shop` at each run, since the server reopens its file after a failure.
  const expire = reportingErrors(() => recordExpired(server.shop))
  const exportTax = reportingErrors(() => exportYesterday(server.shop, `${file}.tax`))
  const timers = [
    repeat(tidy, TIDY_INTERVAL_MS),
    repeat(reportingErrors(server.runJobs), MINUTE),
    repeat(reportingErrors(server.checkpoint), MINUTE),
    repeat(reportingErrors(server.answerRevocations), SECOND),
    repeat(() => void reportDamage(server.shop).catch(server.shop.report), DAY_MS),
    repeat(expire, HOUR),
    repeat(exportTax, manifest.server.worker.everyMs),
  ]
  const shutDown = () => {
    tidy()
    server.close()
  }
  process.once('exit', shutDown)
  // Tests close the HTTP server, and then delete the shop.
  http?.once('close', () => {
    process.off('exit', shutDown)
    timers.forEach(clearInterval)
    server.close()
  })
  if (!server.shop.secrets.has('owner') || process.env.NEW_OWNER_KEY) {
    console.log(`\n  Access key of the owner, shown this once: ${server.newOwnerKey()}`)
    console.log('  It signs a device in. `npm start -- --new-key` makes another one.\n')
  }
  return server
}
