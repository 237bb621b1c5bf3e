/*
 * Draws the till's page from a catalogue of tiles and a basket pane, and handles its search field.
 * A full render draws both and then queues `afterRender`, which syncs the search field, installs
 * the touch handlers once and prepares the next sale when idle. A render caused by a tap reuses
 * the stored catalogue and redraws only the basket. The parts share the `page` object, which holds
 * the search text, category, list limit and basket, so it must be changed in place and never
 * replaced.
 */
import type { Item } from '../../shared/schemas/items.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { setBasketExpanded } from '../client/basket.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { searchFor } from '../client/on-screen.ts'
import type { Screen } from '../client/screen.ts'
import { attributes, type Content, classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { primary } from '../ui/kit.ts'
import { live, longList, type Size } from '../ui/live.ts'
import { empty, showMore } from '../ui/states.ts'
import type { Availability } from './availability.ts'
import type { Basket } from './basket.ts'
import { createCategoryRow } from './category-row.ts'
import { installLineSwipe } from './line-swipe.ts'
import type { TileSize, TillPreferences } from './preferences.ts'
import { ALL_ITEMS } from './tile-catalogue.ts'
import { createTileGrid, type TileClient } from './tile-grid.ts'
import { installTileTouch } from './tile-touch.ts'
import { createBasketPane, type PaneClient, type PaneDeps } from './till-basket-pane.ts'
import { createTillTools } from './till-tools.ts'

/** The till: tiles and basket. */

/** In pixels, including the gap. */
const MIN_TILE_SIZES: Readonly<Record<TileSize, Size>> = {
  normal: { width: 144, height: 170, above: 112 },
  compact: { width: 112, height: 140, above: 112 },
  list: { height: 64, above: 112 },
}

/** Waits for a pause in typing before redrawing. */
const SEARCH_PAUSE_MS = 90
/**
 * Used only where the browser has no `requestIdleCallback`.
 */
const IDLE_PAUSE_MS = 200

/** The part of `Availability` that the tiles need. */
export type AvailabilityControls = Pick<
  Availability,
  | ('editing' | 'arrange' | 'tile' | 'installHold')
  | ('editButton' | 'editRow' | 'editBanner' | 'newTile' | 'favoriteTab')
>

export interface PosDeps extends Pick<PaneDeps, 'orderTypeControl' | 'menuChip' | 'aboutLine'> {
  /** Rows that other parts add to the menu of tools. */
  moreTools(): Content
  basket: Basket
  preferences: TillPreferences
  /** Undefined if markup is created without a page. */
  document: Document | undefined
  /** True while a shift must be opened first. */
  needsShift(): boolean
  /**
   * Drawn in place of the search field and the tiles while `needsShift` is true. The basket pane
   * is still drawn beside it.
   */
  shiftGate(): Markup | false
  /**
   * Called after a code typed or scanned into the search field was added to the basket.
   */
  scheduleCart(): void
  availability: AvailabilityControls
  /** Animates new tiles. */
  tilesIn(): void
  /** Elements that plugins add below the tiles. */
  panels(): readonly Markup[]
}

type PosClient = TileClient & PaneClient & Pick<Client, 'render' | 'showModal' | 'closeModal'>

export function createPosUI(client: PosClient, deps: PosDeps) {
  // `page` is taken once and `client.state` is read anew at each use, because the state is swapped
  // for a new object when something changes.
  const { t, page } = client
  const { basket, preferences, document, availability } = deps
  const tiles = createTileGrid(client, { basket, preferences })
  // The spread copies `editing` as it is now, so the tools must not rely on it. They use only the
  // button and the row for arranging, and `gridParts` asks `availability` itself.
  const tools = createTillTools(client, { ...availability, preferences, moreTools: deps.moreTools, catalogueSummary })
  const categories = createCategoryRow(client, deps.tilesIn, document)
  // Needs the finished `tiles`, so the grid is created first.
  const pane = createBasketPane(client, { ...deps, tiles })
  // `afterRender` runs after each full draw. Without this flag the touch and swipe handlers would
  // be installed again each time.
  let hasListeners = false
  // True from scheduling the idle work until it starts, so several renders in a row schedule it
  // once.
  let isPreparing = false
  let searchTimer: ReturnType<typeof setTimeout> | undefined

  // Counts only active items, so the number can be lower than the length of the list.
  function catalogueSummary(): string {
    const count = tiles.countActive(client.state.items)
    const store = nameOfStore(client.state, page.activeStore)
    return `${t('pos.catalogCount', { count })} · ${store}`
  }

  function searchField(): Markup {
    const placeholder = t('pos.searchPlaceholder')
    const attrs = attributes({ id: 'search', placeholder, 'aria-label': placeholder })
    return html`<label class="search">${uiIcon('search')}<input type="search" ${attrs} data-scan-capture autocomplete="off" enterkeyhint="search"><span class="search-short" aria-hidden="true">${t('common.search')}</span></label>`
  }

  function head(): Markup {
    const line = html`<div class="till-tools">${searchField()}${tools.tillTools()}</div>`
    return live('div', { class: 'till-head' }, line, categories.categoryRow(availability.favoriteTab()))
  }

  // Tells three cases apart. A failed search gets its own hint and icon. A shop without any items
  // gets a button to create one, if the person may. An empty category in a shop with items gets
  // the hint alone.
  function nothingFound(): Markup {
    const hint = page.search ? t('pos.noMatch') : t('pos.addFirstItem')
    const isNew = !page.search && !client.state.items.length && client.can('catalog.write')
    const action = isNew && primary(t('catalog.addFirst'), 'new-entity', 'items', { icon: 'plus' })
    return empty(t('pos.emptyCatalog'), hint, { icon: page.search ? 'search' : 'catalog', action })
  }

  function gridParts() {
    // Matching comes first and arranging second, and both get the category, as the fallback below
    // runs them for another one.
    const findItems = (category: string) =>
      availability.arrange(tiles.matching(category, availability.editing), category)
    const inCategory = findItems(page.category)
    // If the category has no match, search all items.
    const isOtherCategory = !inCategory.length && page.search !== '' && page.category !== ALL_ITEMS
    const ordered = isOtherCategory ? findItems(ALL_ITEMS) : inCategory
    // Cut before drawing, while `showMore` gets the full length: with 122 matches and a limit of
    // 120, it offers 2 more.
    const drawnItems = ordered.slice(0, page.listLimit)
    const ids = drawnItems.map((item) => item.id)
    const facts = (item: Item) => availability.tile(item, ids)
    // Judged by the drawn tiles only, so raising the limit can bring the space for photos back.
    const hasPhotos = drawnItems.some((item) => item.imageUrl)
    const classNames = classes('items-grid', `is-${preferences.tileSize()}`, !hasPhotos && 'no-photos')
    // While arranging, a tap must edit the tile and not sell the item.
    const action = availability.editing ? 'tile-edit-tap' : 'add-item'
    const extra = availability.editing && availability.newTile()
    const tileMarkup = tiles.drawTiles(drawnItems, facts, action)
    // `longList` is told only about item tiles and their smallest size. When a tile for a new item
    // follows them, the plain container is used.
    const list = extra
      ? live('div', { class: classNames }, tileMarkup, extra)
      : longList('div', { class: classNames }, tileMarkup, (tile) => tile, MIN_TILE_SIZES[preferences.tileSize()])
    // Entries that are false draw nothing. With a search for "ric" in a category of drinks, the
    // note appears above the rice. If no category has it, there is no note, only `nothingFound`
    // after the panels.
    return [
      availability.editBanner(),
      isOtherCategory &&
        drawnItems.length > 0 &&
        html`<p class="found-elsewhere" role="status">${t('pos.foundElsewhere')}</p>`,
      (drawnItems.length > 0 || extra) && list,
      deps.panels(),
      showMore(ordered.length, page.listLimit),
      !ordered.length && nothingFound(),
    ]
  }

  /** Prepares the first tap of the next sale while the till is idle. */
  function prepareNextSale(): void {
    // Reset before the check below, or a run that stops early would block later ones for good.
    isPreparing = false
    // Checked again because a sale may have begun, or the page been left, during the wait.
    if (page.view !== 'pos' || page.basket.length) return
    basket.prepareCatalog()
    // The markup is dropped. The call is made for the work done on the way, and the screen doesn't
    // change.
    gridParts()
  }

  function prepareNextSaleWhenIdle(): void {
    const view = document?.defaultView
    if (!view || isPreparing || page.basket.length) return
    isPreparing = true
    if (view.requestIdleCallback) view.requestIdleCallback(prepareNextSale)
    else setTimeout(prepareNextSale, IDLE_PAUSE_MS)
  }

  /** Returns a function that removes this line, whatever index it has by then. */
  function lineRemover(index: number): () => void {
    // Remembers the line itself, since its position may shift before the swipe ends. A line
    // grabbed at 2 is removed at 1 if the one at 0 has gone meanwhile. An index without a line
    // does nothing.
    const line = page.basket[index]
    return () => line && basket.removeLine(page.basket.indexOf(line))
  }

  /** Runs right after the markup was inserted. */
  function afterRender(): void {
    document?.querySelector('.layout')?.classList.toggle('till-focus', preferences.tillFocus())
    showSearch()
    categories.markCategoryOverflow()
    prepareNextSaleWhenIdle()
    // The steps above tolerate a missing document, but the installers need one.
    if (!document || hasListeners) return
    hasListeners = true
    availability.installHold()
    installTileTouch(document)
    installLineSwipe(document, { grab: lineRemover })
  }

  function drawCatalogue(): Markup {
    // The grid isn't even computed while a shift must be opened.
    const shown = deps.needsShift() ? [deps.shiftGate()] : [head(), ...gridParts()]
    return live('section', { class: 'catalog-pane' }, shown)
  }

  // The last drawn catalogue, for renders after a tap. Undefined until the first full draw, which
  // therefore happens even if that render came from a tap.
  let catalogue: Markup | undefined

  function renderPos(): Markup {
    // A tap that changed only the basket redraws just that at once. The tiles follow.
    if (!page.isTapRender || !catalogue) {
      catalogue = drawCatalogue()
      // A microtask runs once the current code has finished, so the caller can insert the returned
      // markup first. Tap renders skip it, as they leave the catalogue alone.
      queueMicrotask(afterRender)
    }
    return live('main', { class: 'main till' }, catalogue, pane.renderBasket())
  }

  // ---------- the search field ----------

  /** The search text isn't part of the markup, so that redrawing doesn't replace the field during input. */
  function showSearch(): void {
    const field = document?.querySelector<HTMLInputElement>('#search')
    // Written only if it differs, so that a render during typing leaves the field alone.
    if (field && field.value !== page.search) field.value = page.search
  }

  function onSearch(field: HTMLInputElement): void {
    searchFor(page, field.value)
    clearTimeout(searchTimer)
    // The text is stored at once and only the redraw waits. Keys at 0, 60 and 120 ms lead to one
    // redraw at 210 ms.
    searchTimer = setTimeout(client.render, SEARCH_PAUSE_MS)
  }

  /** Adds the item with this code. Returns false if there is none, or while a shift must be opened first. */
  function onSearchEnter(field: HTMLInputElement): boolean {
    // Must come before the search is emptied, so that the typed text survives the refusal.
    if (deps.needsShift()) return false
    const typed = field.value
    // Emptied first, so that the basket is changed with no search active. If the code is unknown,
    // the text is put back below.
    searchFor(page, '')
    if (!basket.addByCode(typed)) {
      searchFor(page, typed)
      // Select the unknown code, so that the next scan replaces it.
      field.select()
      return false
    }
    // A redraw still waiting from the typing is now superfluous, as the next line renders at once.
    clearTimeout(searchTimer)
    client.render()
    deps.scheduleCart()
    return true
  }

  const actions: ActionTable = {
    'expand-basket': () => {
      setBasketExpanded(page, true)
      client.render()
    },
    'collapse-basket': () => {
      setBasketExpanded(page, false)
      client.render()
    },
  }

  // Besides the page and its handlers, hands out the tile helpers, so that other screens can draw
  // items the same way. Both search handlers are bound to this page's field only.
  return {
    pages: { pos: renderPos },
    tillTools: tools.tillTools,
    tileStyle: tiles.tileStyle,
    tileNote: tiles.tileNote,
    itemVisual: tiles.itemVisual,
    priceLabel: tiles.priceLabel,
    tilePriceHtml: tiles.tilePriceHtml,
    markCategoryOverflow: categories.markCategoryOverflow,
    actions,
    parts: [tools, categories, pane],
    input: [{ in: 'page:pos', on: '#search', run: onSearch }],
    enter: [{ in: 'page:pos', on: '#search', run: onSearchEnter }],
  } satisfies Screen & Record<string, unknown>
}
