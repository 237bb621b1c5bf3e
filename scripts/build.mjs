import { build, runnerImport } from 'vite'

/** Builds the client and its server into a folder. It runs apart: what it needs of memory is free again afterwards. */
const [folder] = process.argv.slice(2)
const { buildServer } = (await runnerImport('./dev/server-build.ts')).module
await buildServer(folder)
await build({ logLevel: 'warn', build: { outDir: `${folder}/client`, emptyOutDir: true } })
