import { build, type Plugin } from 'vite'
import { programVersion } from '../server/versions.ts'

/** Writes the version into the built server, whose source may change afterwards. */
const embedVersion: Plugin = {
  name: 'version',
  enforce: 'pre',
  load: (id) =>
    id.endsWith('server/versions.ts') ? `export const programVersion = () => '${programVersion()}'` : null,
}

/** Builds the program of `npm start` into one file: it starts at once, and needs no tool to run. */
export async function buildServer(outDir: string): Promise<void> {
  await build({
    configFile: false,
    logLevel: 'warn',
    plugins: [embedVersion],
    build: {
      ssr: 'dev/start.ts',
      outDir,
      target: 'node20',
      rollupOptions: { output: { entryFileNames: 'server.js' } },
    },
  })
}
