import type { LateScreen, Screen } from '../../client/screen.ts'
import type { Core } from '../core.ts'
import type { Till } from './till.ts'

/** How a subject puts its own screens together: nobody else opens its file to add one. */
export interface Subject {
  /** What stands at the till, or on pages of others, from the start on. */
  atOnce?(core: Core, till: Till): readonly Screen[]
  /** What comes when one of its pages is opened. */
  whenAsked?(core: Core, till: Till): readonly LateScreen[]
}
