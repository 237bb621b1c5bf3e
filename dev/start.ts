import { FILE } from '../server/file/shop-file.ts'
import { serve } from '../server/serve.ts'
import { OUTSIDE } from './outside/outside.ts'

/** What `npm start` runs, built into one file: a shop server, with stand-ins for what it would talk to. */

export { backUp } from '../server/file/backup.ts'
export { revoke } from '../server/file/revoke.ts'

export async function openShop(client: string, port: number): Promise<string> {
  const { here, url } = await serve({ file: FILE, client, port, address: process.env.SHOP_URL, outside: OUTSIDE })
  const others = url === here ? '' : `, and on every device at ${url}`
  return `The till is open at ${here}${others}\nCustomers' phones and card terminals are played at ${url}api/provider`
}
