import { fileURLToPath } from 'node:url'
import { createServer, createServerModuleRunner } from 'vite'

/** Measures one version of the program, in its folder, whenever the other end asks: `beside.ts` lets two take turns. */
process.setMaxListeners(0)
// It stays open: what is measured alone is loaded when it is asked for.
const vite = await createServer({
  configFile: false,
  appType: 'custom',
  logLevel: 'error',
  optimizeDeps: { noDiscovery: true },
  server: { middlewareMode: true, watch: null, ws: false },
})
const runner = createServerModuleRunner(vite.environments.ssr, { hmr: false })
const { createMeasures } = await runner.import(fileURLToPath(new URL('measures.ts', import.meta.url)))
const { measures, close } = createMeasures()

process.on('message', async (name) => {
  try {
    process.send({ figures: await measures[name]() })
  } catch (error) {
    process.send({ error: String(error?.stack ?? error) })
  }
})
process.once('disconnect', async () => {
  await close()
  process.exit()
})
process.send({ names: Object.keys(measures) })
