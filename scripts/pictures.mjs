import { ensureInstalled } from './tools.mjs'

/** Takes the pictures for the first page and the README again, after the till has changed its looks. */
ensureInstalled()
const { runnerImport } = await import('vite')
const { takePictures } = (await runnerImport('./dev/till-pictures.ts')).module
await takePictures()
