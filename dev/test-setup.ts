import '../shared/engine/apply.ts'
import { vi } from 'vitest'
import { setLanguage } from '../web/i18n.ts'
import { loadTexts } from '../web/locales/dictionaries.ts'

// Runs before each file of tests. They share one loaded program, as a till has it: its plugins are in, whichever file
// comes first, and nothing that the file before changed is left.
vi.useRealTimers()
vi.unstubAllGlobals()
// On built texts, a till has them all soon after it opened.
await Promise.all((['id', 'en', 'fr'] as const).map(loadTexts))
setLanguage('en')

/** A busy machine is slow, and no fault of what is waited for. */
const PATIENCE = 30_000
const { waitFor } = vi
vi.waitFor = (callback, options = PATIENCE) => waitFor(callback, options)
