import { build, mergeConfig, runnerImport } from 'vite'

/** Builds the client and its server into a folder, in a process of its own, so that its memory is free again afterwards. */
const [folder] = process.argv.slice(2)
const { buildServer } = (await runnerImport('./dev/server-build.ts')).module
await buildServer(folder)
// Loaded here, since Vite would otherwise print on slow computers how long that took.
const config = (await runnerImport('./vite.config.ts')).module.default({ command: 'build' })
const client = { outDir: `${folder}/client`, emptyOutDir: true }
await build(mergeConfig(config, { configFile: false, logLevel: 'warn', build: client }))
