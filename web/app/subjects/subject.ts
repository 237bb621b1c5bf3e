import type { LateScreen, Screen } from '../../client/screen.ts'
import type { Core } from '../core.ts'
import type { Till } from './till.ts'

/**
 * Wires the screens of one subject, in a file of its own. Runs when the shop's code has loaded. Returns the screens that
 * are needed from the start, and with `whenOpened` those whose code is loaded when one of their pages is opened.
 */
export type Subject = (core: Core, till: Till) => ReadonlyArray<Screen | LateScreen>
