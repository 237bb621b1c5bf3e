import type { EventEmitter } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { resolve } from 'node:path'
import type { Plugin } from 'vite'
import { publicAddress } from '../server/address.ts'
import { clientFiles } from '../server/client-files.ts'
import { FILE } from '../server/file/shop-file.ts'
import { answerCalls } from '../server/http.ts'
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

/** A shop server of its own for `vite`, and for `vite preview` what `npm start` serves. */
export function shopServer(): Plugin {
  const answering = (http: EventEmitter | null) => {
    refuseOddRequests(http)
    return answerCalls(openServer(FILE, http, OUTSIDE), publicAddress(process.env.SHOP_URL))
  }
  return {
    name: 'shop-server',
    configureServer: ({ middlewares, httpServer }) => void middlewares.use(answering(httpServer)),
    configurePreviewServer({ middlewares, httpServer, config }) {
      const give = clientFiles(resolve(config.root, config.build.outDir))
      middlewares.use(answering(httpServer)).use(give)
    },
  }
}
