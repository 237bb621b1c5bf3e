import '../shared/engine/apply.ts'
import { vi } from 'vitest'
import { setLanguage } from '../web/i18n.ts'
import { loadTexts } from '../web/locales/dictionaries.ts'

// Runs before each file of tests. They share one loaded program, as a till has it: its plugins are in, whichever file
// comes first, and nothing that the file before changed is left.
vi.useRealTimers()
vi.unstubAllGlobals()
// Loaded at once here; a built till loads them soon after its start.
await Promise.all((['id', 'en', 'fr'] as const).map(loadTexts))
setLanguage('en')

/** Long, since tests also run on busy machines. */
const WAIT_MS = 30_000
const { waitFor } = vi
vi.waitFor = (callback, options = WAIT_MS) => waitFor(callback, options)
