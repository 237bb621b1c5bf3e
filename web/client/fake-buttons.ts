import type { ActionTable } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'

/** What the buttons of a screen and of its parts do, for tests without a browser. */
export const buttonsOf = ({ actions, parts = [] }: Screen): ActionTable =>
  Object.assign({}, actions, ...parts.map(buttonsOf))
