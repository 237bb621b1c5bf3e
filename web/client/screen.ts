import type { PluginId } from '../../shared/plugins/index.ts'
import type { PageKey } from '../shell/page-list.ts'
import type { Markup } from '../ui/html.ts'
import type { ActionTable, SheetEnterListener, SheetListener, SubmitHandler } from './client.ts'
import type { Slots } from './slots.ts'

/**
 * A screen and everything it adds to the client. The wiring reads it from here, so nothing has to be registered
 * elsewhere.
 */

/**
 * The page of a field, or `anywhere` for a control that many sheets show: its selector must be unique, and not a field
 * name. Listeners for the fields of one sheet are passed to `showModal`.
 */
export type FieldPlace = `page:${PageKey}` | 'anywhere'

export interface FieldListener extends SheetListener {
  in: FieldPlace
}

export interface EnterListener extends SheetEnterListener {
  in: FieldPlace
}

interface FieldEvents {
  input?: readonly FieldListener[]
  change?: readonly FieldListener[]
  focus?: readonly FieldListener[]
  enter?: readonly EnterListener[]
}

/** With the empty list, TypeScript infers a tuple. */
type Parts = readonly Screen[] | readonly []

interface CoreScreen extends FieldEvents {
  pages?: Readonly<Partial<Record<PageKey, () => Markup>>>
  actions?: ActionTable
  /** Forms of a page by their id. The handler of a sheet's form is passed to `showModal`. */
  forms?: Readonly<Record<string, SubmitHandler>>
  /**
   * The screens that this one consists of. Their members must not be copied into it, since equal names would be lost.
   */
  parts?: Parts
  plugin?: never
  slots?: never
  /** Late screens are recognized by it. */
  load?: never
}

/**
 * Additions of a plugin to core pages, active only while the plugin is on in the current shop. The same holds for a
 * plugin's own pages, by their row in `page-list.ts`.
 */
interface PluginScreen extends Omit<CoreScreen, 'plugin' | 'slots' | 'pages'> {
  plugin: PluginId
  pages?: never
  /** Additions to core screens. */
  slots?: Slots
}

export type Screen = CoreScreen | PluginScreen

/**
 * A screen whose code is loaded when one of its pages is opened, or when a button is pressed that no loaded screen
 * handles.
 */
export interface LateScreen {
  pages: readonly PageKey[]
  load(): Promise<Screen>
}

type PagesOf<Part> =
  | (Part extends { pages: infer Pages } ? keyof Pages : never)
  | (Part extends { parts: ReadonlyArray<infer Inner> } ? PagesOf<Inner> : never)

/**
 * Describes a screen that is loaded when one of these pages is opened. The type accepts only pages that the screen
 * draws.
 */
export const whenOpened = <Loaded extends Screen>(
  pages: ReadonlyArray<PagesOf<Loaded> & PageKey>,
  load: () => Promise<Loaded>,
): LateScreen => ({ pages, load })
