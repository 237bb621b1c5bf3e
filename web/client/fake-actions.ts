import type { ActionTable } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'

/** Collects the actions of a screen and its parts, for tests without a browser. */
export const screenActions = ({ actions, parts = [] }: Screen): ActionTable =>
  Object.assign({}, actions, ...parts.map(screenActions))
