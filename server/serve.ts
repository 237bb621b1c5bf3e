import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { clientFiles } from './client-files.ts'
import { OwnerError } from './file/file-fault.ts'
import { lockOf } from './file/file-place.ts'
import { answerCalls } from './http.ts'
import { knownAddress, toldAddress } from './known-address.ts'
import { openServer } from './running.ts'
import type { Outside } from './shop.ts'

/** A shop that devices can open: its calls and the built client, on this machine only. A proxy brings others here. */

const SECOND = 1_000
/** An idle connection holds nobody up, and goes. */
const PATIENCE = {
  headersTimeout: 15 * SECOND,
  requestTimeout: 300 * SECOND,
  connectionsCheckingInterval: 5 * SECOND,
  // Longer than a proxy keeps an idle connection: it could otherwise send a sale into one that this server just closed.
  keepAliveTimeout: 180 * SECOND,
}

interface Place {
  /** The file that the shop is in. */
  file: string
  /** The folder of the built client. */
  client: string
  /** Any free one, unless somebody has to know it. */
  port?: number
  /** Where other devices find it; nothing where it was told before. */
  address?: string | undefined
  outside: Outside
}

export async function serve({ file, client, port = 0, address, outside }: Place) {
  toldAddress(address)
  // Whoever started it twice hears that, and not of the port.
  lockOf(file).close()
  const give = clientFiles(client)
  const http = createServer(PATIENCE)
  await new Promise<void>((resolve, reject) => {
    http.once('error', ({ code, message }: NodeJS.ErrnoException) => {
      const isTaken = code === 'EADDRINUSE'
      reject(new OwnerError(isTaken ? `Port ${port} is taken. Choose another one: PORT=4180 npm start` : message))
    })
    http.listen(port, 'localhost', resolve)
  })
  async function close() {
    http.closeAllConnections()
    await new Promise((resolve) => http.close(resolve))
  }
  let open: URL | null
  try {
    const server = openServer(file, http, outside)
    open = knownAddress(server.shop, address)
    const answer = answerCalls(server, open)
    http.on('request', (request, response) => answer(request, response, () => give(request, response)))
  } catch (error) {
    await close()
    throw error
  }
  const here = `http://localhost:${(http.address() as AddressInfo).port}/`
  return { here, url: open?.href ?? here, close }
}
