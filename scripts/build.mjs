import { build, mergeConfig, runnerImport } from 'vite'

/** Builds the client and its server into a folder. It runs apart: what it needs of memory is free again afterwards. */
const [folder] = process.argv.slice(2)
const { buildServer } = (await runnerImport('./dev/server-build.ts')).module
await buildServer(folder)
// Left to find its configuration by itself, Vite tells owners on a slow computer how long that took.
const config = (await runnerImport('./vite.config.ts')).module.default({ command: 'build' })
const client = { outDir: `${folder}/client`, emptyOutDir: true }
await build(mergeConfig(config, { configFile: false, logLevel: 'warn', build: client }))
