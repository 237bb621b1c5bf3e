/*
 * Posts one sale at a time through the server's `handle`, without a network. An id is printed only
 * after its sale was answered with 200, so the output lists what was acknowledged before the
 * process died.
 */
import { command, item } from '../../shared/testing/shop.ts'
import { openShopFile } from '../opened-shop.ts'
import { coffeeSale } from '../testing.ts'

/** Sells until it is killed, for a test of crashes. */
export async function sellWithoutEnd(path: string, round: string): Promise<void> {
  const server = openShopFile(path, { mail: () => undefined })
  process.once('exit', server.close)
  // By default these signals end the process without an `exit` event, which would skip
  // `server.close`.
  for (const signal of ['SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit())
  const headers = { authorization: `Bearer ${server.newOwnerKey()}` }
  const send = async (...commands: object[]) => {
    const { status, content } = await server.handle({
      method: 'POST',
      url: '/api/commands',
      headers,
      body: JSON.stringify({ commands }),
    })
    if (status !== 200) throw new Error(String(content))
  }
  await send(
    command('settings.update', { requireShift: false }, { id: `free-${round}` }),
    command('entity.upsert', item('coffee', 25_000), { entity: 'items', id: `coffee-${round}` }),
  )
  void server.shop.readAhead()
  for (let count = 0; ; count++) {
    const id = `${round}-${count}`
    await send(coffeeSale({ id, actor: 'owner' }, { id }))
    // The test expects every printed sale to survive.
    process.stdout.write(`${id}\n`)
    // This call and the next both follow sale 0, and coincide again at 140.
    if (count % 20 === 0) server.tidy()
    if (count % 7 === 0) server.checkpoint()
    // Awaiting settled promises alone never lets the event loop turn, so signals would go
    // unhandled.
    await new Promise((resolve) => setImmediate(resolve))
  }
}
