/*
 * Starts the server on the shop's file and turns the addresses that it reports into the text for
 * whoever started it; the backup and revoke functions are only passed through.
 */
import { parsePort } from '../server/address.ts'
import { SHOP_FILE } from '../server/file/shop-file.ts'
import { NO_ADDRESS } from '../server/public-url.ts'
import { serve } from '../server/serve.ts'
import { EXTERNAL_SERVICES } from './outside/external-services.ts'

/** The program of `npm start`, which is built into one file: a shop server with simulated external services. */

export { backUp } from '../server/file/backup.ts'
export { revoke } from '../server/file/revoke.ts'

export async function startShop(client: string, port?: string): Promise<string> {
  const address = process.env.SHOP_URL
  const { localUrl, url } = await serve({
    file: SHOP_FILE,
    client,
    port: parsePort(port),
    address,
    services: EXTERNAL_SERVICES,
  })
  // Equal addresses leave this empty, which also keeps the hint out of the message below.
  const publicAddress = url === localUrl ? '' : `, and on every device at ${url}`
  const addressHint = `  That address is known from an earlier start. SHOP_URL=https://… npm start changes it, and SHOP_URL=${NO_ADDRESS} npm start
  keeps the shop on this computer.\n`
  // The hint appears only if a second address is in use although SHOP_URL is unset or empty.
  return `The till is open at ${localUrl}${publicAddress}\n${publicAddress && !address ? addressHint : ''}Customers' phones and card terminals are played at ${url}api/provider`
}
