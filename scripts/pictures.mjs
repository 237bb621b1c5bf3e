import { ensureInstalled } from './tools.mjs'

/** Takes the pictures on the first page anew, after the till has changed its looks. */
ensureInstalled()
const { runnerImport } = await import('vite')
const { takePictures } = (await runnerImport('./dev/till-pictures.ts')).module
await takePictures()
