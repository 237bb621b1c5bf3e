import type { PageKey } from '../shell/page-list.ts'
import type { Markup } from '../ui/html.ts'
import type { ActionTable, SubmitHandler } from './client.ts'
import type { Slots } from './slots.ts'

/** What a screen brings to the client: the wiring folds the list of them, and no screen is named there twice. */

/**
 * Where a field stands: on a page, or in the sheet of that name. `anywhere` is for a control that many sheets show and
 * that is found by a mark of its own, never by the name of a field.
 */
export type Place = `page:${PageKey}` | `sheet:${string}` | 'anywhere'

export interface FieldListener {
  in: Place
  /** The field, or a selector that it or an element around it matches. */
  on: string
  run(field: HTMLInputElement, event: Event): unknown
}

export interface EnterListener {
  in: Place
  on: string
  /** True when it did its work there, so that nothing is submitted. */
  run(field: HTMLInputElement): boolean
}

export interface FieldEvents {
  input?: readonly FieldListener[]
  change?: readonly FieldListener[]
  focus?: readonly FieldListener[]
  enter?: readonly EnterListener[]
}

export interface Screen extends FieldEvents {
  pages?: Readonly<Partial<Record<PageKey, () => Markup>>>
  actions?: ActionTable
  /** Forms that stand on a page, by their id. A sheet brings its handler with `showModal`. */
  forms?: Readonly<Record<string, SubmitHandler>>
  /** Its pages, actions and slots answer only while this plugin is on in the shop at work. */
  plugin?: string
  /** What a plugin adds to screens of the core. */
  slots?: Slots
}

/** Pages whose code is loaded when one of them is first opened. */
export interface LazyScreen {
  pages: readonly PageKey[]
  /** Those of its actions that other pages show too. */
  actions?: readonly string[]
  plugin?: string
  load(): Promise<Screen>
}
