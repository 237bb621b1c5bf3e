import { fileURLToPath } from 'node:url'
import { runnerImport } from 'vite'

/** Measures one version of the program, in its folder, whenever the other end asks: `beside.ts` lets two take turns. */
process.setMaxListeners(0)
const { module } = await runnerImport(fileURLToPath(new URL('measures.ts', import.meta.url)))
const { measures, close } = module.createMeasures()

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
