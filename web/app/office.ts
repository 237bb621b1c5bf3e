import type { Core } from './core.ts'
import type { LazyScreen } from './screen.ts'
import type { Till } from './till.ts'

/**
 * The pages of the office. Each brings its code when it is first opened, so that a till starts without them:
 * `{ pages: ['catalog'], load: async () => (await import('../catalogue/catalogue.ts')).createCatalogue(core.client) }`
 */
export function officeScreens(_core: Core, _till: Till): readonly LazyScreen[] {
  return []
}
