import type { EventEmitter } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { resolve } from 'node:path'
import type { Plugin } from 'vite'
import { createFileHandler } from '../server/client-files.ts'
import { SHOP_FILE } from '../server/file/shop-file.ts'
import { createCallHandler } from '../server/http.ts'
import { resolvePublicUrl } from '../server/public-url.ts'
import { openServer } from '../server/running.ts'
import { OUTSIDE } from './outside/outside.ts'

/** Whoever reads an address before this server raises on some, and one odd request would end the whole shop. */
function refuseOddRequests(http: EventEmitter | null): void {
  const answering = http?.listeners('request') ?? []
  http?.removeAllListeners('request')
  http?.on('request', (request: IncomingMessage, response: ServerResponse) => {
    try {
      for (const listener of answering) listener.call(http, request, response)
    } catch {
      response.writeHead(400).end()
    }
  })
}

type Answering = ReturnType<typeof createCallHandler>

/** After a change of its code, Vite makes a server anew before the last one ends and lets go of the shop. */
function onceListening(http: EventEmitter | null, open: () => Answering): Answering {
  if (!http) return open()
  let answer: Answering | undefined
  http.once('listening', () => {
    try {
      answer = open()
    } catch (error) {
      console.error((error as Error).message)
      process.exit(1)
    }
  })
  return (request, response, next) => (answer ? answer(request, response, next) : next())
}

/** A shop server of its own for `vite`, and for `vite preview` what `npm start` serves. */
export function shopServer(): Plugin {
  const open = (http: EventEmitter | null) => {
    const server = openServer(SHOP_FILE, http, OUTSIDE)
    return createCallHandler(server, resolvePublicUrl(server.shop, process.env.SHOP_URL))
  }
  return {
    name: 'shop-server',
    configureServer({ middlewares, httpServer }) {
      refuseOddRequests(httpServer)
      middlewares.use(onceListening(httpServer, () => open(httpServer)))
    },
    configurePreviewServer({ middlewares, httpServer, config }) {
      const give = createFileHandler(resolve(config.root, config.build.outDir))
      refuseOddRequests(httpServer)
      middlewares.use(open(httpServer)).use(give)
    },
  }
}
