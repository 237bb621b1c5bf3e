import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createFileHandler } from './client-files.ts'
import { OwnerError } from './file/file-errors.ts'
import { acquireLock } from './file/file-place.ts'
import { createCallHandler } from './http.ts'
import { parseAddressOption, resolvePublicUrl } from './public-url.ts'
import { openServer } from './running.ts'
import type { ExternalServices } from './shop.ts'

/** Serves the API and the built client on this machine. Other devices connect through a proxy. */

const SECOND = 1_000
/** Closes idle and slow connections. */
const TIMEOUTS = {
  headersTimeout: 15 * SECOND,
  requestTimeout: 300 * SECOND,
  connectionsCheckingInterval: 5 * SECOND,
  // Longer than a proxy reuses a connection, so that it never sends a sale into one that was just closed.
  keepAliveTimeout: 180 * SECOND,
}

interface ServeOptions {
  file: string
  client: string
  /** By default any free port. */
  port?: number
  /** The public address. By default the one saved at an earlier start. */
  address?: string | undefined
  services: ExternalServices
}

export async function serve({ file, client, port = 0, address, services }: ServeOptions) {
  parseAddressOption(address)
  // Checked before the port, so that a second start reports the open shop and not the used port.
  acquireLock(file).close()
  const serveFile = createFileHandler(client)
  const http = createServer(TIMEOUTS)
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
  let publicUrl: URL | null
  try {
    const server = openServer(file, http, services)
    publicUrl = resolvePublicUrl(server.shop, address)
    const answerCall = createCallHandler(server, publicUrl)
    http.on('request', (request, response) => answerCall(request, response, () => serveFile(request, response)))
  } catch (error) {
    await close()
    throw error
  }
  const localUrl = `http://localhost:${(http.address() as AddressInfo).port}/`
  return { localUrl, url: publicUrl?.href ?? localUrl, close }
}
