import type { EventEmitter } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { resolve } from 'node:path'
import type { Plugin } from 'vite'
import { createFileHandler } from '../server/client-files.ts'
import { SHOP_FILE } from '../server/file/shop-file.ts'
import { createCallHandler } from '../server/http.ts'
import { resolvePublicUrl } from '../server/public-url.ts'
import { openServer } from '../server/running.ts'
import { EXTERNAL_SERVICES } from './outside/external-services.ts'

/**
 * Catches errors of the handlers before this server, which throw at some addresses: a single such request would stop
 * the shop.
 */
function refuseOddRequests(http: EventEmitter | null): void {
  const listeners = http?.listeners('request') ?? []
  http?.removeAllListeners('request')
  http?.on('request', (request: IncomingMessage, response: ServerResponse) => {
    try {
      for (const listener of listeners) listener.call(http, request, response)
    } catch {
      response.writeHead(400).end()
    }
  })
}

type CallHandler = ReturnType<typeof createCallHandler>

/**
 * Opens the shop only when the server listens: after a change of its code, Vite creates a new server before the old one
 * has released the shop's file.
 */
function createLateHandler(http: EventEmitter | null, open: () => CallHandler): CallHandler {
  if (!http) return open()
  let handler: CallHandler | undefined
  http.once('listening', () => {
    try {
      handler = open()
    } catch (error) {
      console.error((error as Error).message)
      process.exit(1)
    }
  })
  return (request, response, next) => (handler ? handler(request, response, next) : next())
}

/** Adds a shop server to `vite`; with `vite preview`, it serves the same as `npm start`. */
export function shopServer(): Plugin {
  const open = (http: EventEmitter | null) => {
    const server = openServer(SHOP_FILE, http, EXTERNAL_SERVICES)
    return createCallHandler(server, resolvePublicUrl(server.shop, process.env.SHOP_URL))
  }
  return {
    name: 'shop-server',
    configureServer({ middlewares, httpServer }) {
      refuseOddRequests(httpServer)
      middlewares.use(createLateHandler(httpServer, () => open(httpServer)))
    },
    configurePreviewServer({ middlewares, httpServer, config }) {
      const serveFile = createFileHandler(resolve(config.root, config.build.outDir))
      refuseOddRequests(httpServer)
      middlewares.use(open(httpServer)).use(serveFile)
    },
  }
}
