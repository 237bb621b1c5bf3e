import type { EventEmitter } from 'node:events'
import { DAY_MS } from '../shared/core/time.ts'
import { manifest } from '../shared/plugins/l10n_id/manifest.ts'
import { fileMail, mailsOf } from './mail.ts'
import { openedShop } from './opened-shop.ts'
import type { ShopServer } from './server.ts'
import type { Outside, Shop } from './shop.ts'
import { recordExpired } from './subjects/prepaid.ts'
import { exportYesterday } from './subjects/tax/tax-daily.ts'

const SECOND = 1_000
const MINUTE = 60_000
const HOUR = 60 * MINUTE
const QUIET_MS = 600_000

/** Tells of damage before somebody meets it. */
export async function checkStore({ damage, report }: Pick<Shop, 'damage' | 'report'>): Promise<void> {
  const found = await damage()
  if (found) report(found)
}

/** Opens the shop in a file until its program ends, or whoever serves it. */
export function openServer(file: string, http: EventEmitter | null, outside: Outside): ShopServer {
  const server = openedShop(file, {
    mail: fileMail(mailsOf(file)),
    outside,
    leaveOutDamaged: Boolean(process.env.LEAVE_OUT_DAMAGED),
  })
  /** The shop goes on when work fails that nobody waits for. */
  const quietly = (work: () => unknown) => () => {
    try {
      work()
    } catch (error) {
      server.shop.report(error)
    }
  }
  const putInOrder = quietly(server.tidy)
  const again = (work: () => void, everyMs: number) => setInterval(work, everyMs).unref()
  const readAhead = async () => {
    await server.shop.readAhead()
    await server.renewFigures()
    await checkStore(server.shop)
  }
  readAhead().catch(server.shop.report)
  // Asked for each time: after a failure the server reads its file again, and has another shop.
  const expire = quietly(() => recordExpired(server.shop))
  const exportTax = quietly(() => exportYesterday(server.shop, `${file}.tax`))
  const timers = [
    again(putInOrder, QUIET_MS),
    again(quietly(server.work), MINUTE),
    again(quietly(server.emptyLog), MINUTE),
    again(quietly(server.answerAsked), SECOND),
    again(() => void checkStore(server.shop).catch(server.shop.report), DAY_MS),
    again(expire, HOUR),
    again(exportTax, manifest.server.worker.everyMs),
  ]
  const end = () => {
    putInOrder()
    server.close()
  }
  process.once('exit', end)
  // A test ends it so, and clears the shop away.
  http?.once('close', () => {
    process.off('exit', end)
    timers.forEach(clearInterval)
    server.close()
  })
  if (!server.shop.secrets.has('owner') || process.env.NEW_OWNER_KEY) {
    console.log(`\n  Access key of the owner, shown this once: ${server.newOwnerKey()}`)
    console.log('  It signs a device in. `npm start -- --new-key` makes another one.\n')
  }
  return server
}
