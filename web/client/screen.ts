import type { PluginId } from '../../shared/plugins/index.ts'
import type { PageKey } from '../shell/page-list.ts'
import type { Markup } from '../ui/html.ts'
import type { ActionTable, SheetEnterListener, SheetListener, SubmitHandler } from './client.ts'
import type { Slots } from './slots.ts'

/** What a screen brings to the client: the wiring folds the list of them, and no screen is named there twice. */

/**
 * Where a field stands: on a page, or `anywhere` for a control that many sheets show and that is found by a mark of its
 * own, never by the name of a field. A sheet hears its own fields: `showModal` takes what listens to them.
 */
export type Place = `page:${PageKey}` | 'anywhere'

export interface FieldListener extends SheetListener {
  in: Place
}

export interface EnterListener extends SheetEnterListener {
  in: Place
}

interface FieldEvents {
  input?: readonly FieldListener[]
  change?: readonly FieldListener[]
  focus?: readonly FieldListener[]
  enter?: readonly EnterListener[]
}

/** The empty list makes TypeScript keep the type of each. */
type Parts = readonly Screen[] | readonly []

interface CoreScreen extends FieldEvents {
  pages?: Readonly<Partial<Record<PageKey, () => Markup>>>
  actions?: ActionTable
  /** Forms that stand on a page, by their id. A sheet brings its handler with `showModal`. */
  forms?: Readonly<Record<string, SubmitHandler>>
  /** The screens that this one is made of. What they bring is never copied into it: a name given twice would get lost. */
  parts?: Parts
  plugin?: never
  slots?: never
}

/**
 * What a plugin adds to pages of the core. It answers only while the plugin is on in the shop at work, and so do its
 * parts. The screen of a plugin's own page does so too, without a word here: the plugin stands in `page-list.ts`.
 */
interface PluginScreen extends Omit<CoreScreen, 'plugin' | 'slots' | 'pages'> {
  plugin: PluginId
  pages?: never
  /** What it adds to screens of the core. */
  slots?: Slots
}

export type Screen = CoreScreen | PluginScreen

/** A screen whose code comes when one of its pages is opened, or a button is pressed that no other screen answers. */
export interface LateScreen {
  pages: readonly PageKey[]
  load(): Promise<Screen>
}

type PagesOf<Part> =
  | (Part extends { pages: infer Pages } ? keyof Pages : never)
  | (Part extends { parts: ReadonlyArray<infer Inner> } ? PagesOf<Inner> : never)

/** Takes only pages that the screen draws. */
export const whenOpened = <Loaded extends Screen>(
  pages: ReadonlyArray<PagesOf<Loaded> & PageKey>,
  load: () => Promise<Loaded>,
): LateScreen => ({ pages, load })
