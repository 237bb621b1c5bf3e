import { parsePort } from '../server/address.ts'
import { SHOP_FILE } from '../server/file/shop-file.ts'
import { NO_ADDRESS } from '../server/public-url.ts'
import { serve } from '../server/serve.ts'
import { OUTSIDE } from './outside/outside.ts'

/** What `npm start` runs, built into one file: a shop server, with stand-ins for what it would talk to. */

export { backUp } from '../server/file/backup.ts'
export { revoke } from '../server/file/revoke.ts'

export async function startShop(client: string, port?: string): Promise<string> {
  const address = process.env.SHOP_URL
  const { localUrl, url } = await serve({ file: SHOP_FILE, client, port: parsePort(port), address, services: OUTSIDE })
  const others = url === localUrl ? '' : `, and on every device at ${url}`
  const known = `  That address is known from an earlier start. SHOP_URL=https://… npm start changes it, and SHOP_URL=${NO_ADDRESS} npm start
  keeps the shop on this computer.\n`
  return `The till is open at ${localUrl}${others}\n${others && !address ? known : ''}Customers' phones and card terminals are played at ${url}api/provider`
}
