import type { Item } from '../../shared/schemas/items.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { expandBasket } from '../client/basket.ts'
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

/** The page a cashier looks at all day: the catalogue as tiles, and the ticket beside it. */

/** The least that a tile takes, with its gap. */
const LEAST: Readonly<Record<TileSize, Size>> = {
  normal: { width: 144, height: 170, above: 112 },
  compact: { width: 112, height: 140, above: 112 },
  list: { height: 64, above: 112 },
}

/** Typing is drawn once the fingers pause. */
const SEARCH_PAUSE = 90
const IDLE_PAUSE = 200

/** The controls of pauses, portions, favourites and the order of the tiles. */
export type AvailabilityControls = Pick<
  Availability,
  | ('editing' | 'arrange' | 'tile' | 'installHold')
  | ('editButton' | 'editRow' | 'editBanner' | 'newTile' | 'favoriteTab')
>

export interface PosDeps extends Pick<PaneDeps, 'orderTypeControl' | 'menuChip' | 'aboutLine'> {
  /** What others add to the till's rarer tools, a row each. */
  moreTools(): Content
  basket: Basket
  preferences: TillPreferences
  /** None where markup is made without a page. */
  document: Document | undefined
  /** The catalogue waits until a shift is open. */
  needsShift(): boolean
  shiftGate(): Markup | false
  scheduleCart(): void
  availability: AvailabilityControls
  /** Moves new tiles into their place. */
  tilesIn(): void
  /** What plugins show under the tiles, one element each. */
  panels(): readonly Markup[]
}

type PosClient = TileClient & PaneClient & Pick<Client, 'render' | 'showModal' | 'closeModal'>

export function createPosUI(client: PosClient, deps: PosDeps) {
  const { t, page } = client
  const { basket, preferences, document, availability } = deps
  const tiles = createTileGrid(client, { basket, preferences })
  const tools = createTillTools(client, { ...availability, preferences, moreTools: deps.moreTools, countText })
  const categories = createCategoryRow(client, deps.tilesIn, document)
  const pane = createBasketPane(client, { ...deps, tiles })
  let listens = false
  let preparing = false
  let searching: ReturnType<typeof setTimeout> | undefined

  function countText(): string {
    const count = tiles.countActive(client.state.items)
    const store = nameOfStore(client.state, page.activeStore)
    return `${t('pos.catalogCount', { count })} · ${store}`
  }

  function searchField(): Markup {
    const placeholder = t('pos.searchPlaceholder')
    const own = attributes({ id: 'search', placeholder, 'aria-label': placeholder })
    return html`<label class="search">${uiIcon('search')}<input type="search" ${own} data-scan-capture autocomplete="off" enterkeyhint="search"><span class="search-short" aria-hidden="true">${t('common.search')}</span></label>`
  }

  function head(): Markup {
    const line = html`<div class="till-tools">${searchField()}${tools.tillTools()}</div>`
    return live('div', { class: 'till-head' }, line, categories.categoryRow(availability.favoriteTab()))
  }

  function nothingFound(): Markup {
    const hint = page.search ? t('pos.noMatch') : t('pos.addFirstItem')
    const isNew = !page.search && !client.state.items.length && client.can('catalog.write')
    const action = isNew && primary(t('catalog.addFirst'), 'new-entity', 'items', { icon: 'plus' })
    return empty(t('pos.emptyCatalog'), hint, { icon: page.search ? 'search' : 'catalog', action })
  }

  function grid() {
    const found = tiles.matching()
    const inCategory = availability.arrange(found)
    // Whoever searches wants the item, wherever it stands.
    const elsewhere = !inCategory.length && page.search !== '' && page.category !== ALL_ITEMS
    const ordered = elsewhere ? tiles.matching(ALL_ITEMS) : inCategory
    const drawn = ordered.slice(0, page.listLimit)
    const ids = drawn.map((item) => item.id)
    const facts = (item: Item) => availability.tile(item, ids)
    const hasPhotos = drawn.some((item) => item.imageUrl)
    const names = classes('items-grid', `is-${preferences.tileSize()}`, !hasPhotos && 'no-photos')
    const action = availability.editing ? 'tile-edit-tap' : 'add-item'
    const extra = availability.editing && availability.newTile()
    const shown = tiles.drawTiles(drawn, facts, action)
    const list = extra
      ? live('div', { class: names }, shown, extra)
      : longList('div', { class: names }, shown, (tile) => tile, LEAST[preferences.tileSize()])
    return [
      availability.editBanner(),
      elsewhere && drawn.length > 0 && html`<p class="found-elsewhere" role="status">${t('pos.foundElsewhere')}</p>`,
      (drawn.length > 0 || extra) && list,
      deps.panels(),
      showMore(ordered.length, page.listLimit),
      !ordered.length && nothingFound(),
    ]
  }

  /** Does ahead, while nobody waits, what the first tap of the next sale would do. */
  function prepare(): void {
    preparing = false
    if (page.view !== 'pos' || page.basket.length) return
    basket.prepareCatalog()
    grid()
  }

  function prepareWhenIdle(): void {
    const view = document?.defaultView
    if (!view || preparing || page.basket.length) return
    preparing = true
    if (view.requestIdleCallback) view.requestIdleCallback(prepare)
    else setTimeout(prepare, IDLE_PAUSE)
  }

  function grabLine(index: number): () => void {
    const line = page.basket[index]
    return () => line && basket.removeLine(page.basket.indexOf(line))
  }

  /** What needs the page in place: this runs right after the markup was put there. */
  function afterRender(): void {
    document?.querySelector('.layout')?.classList.toggle('till-focus', preferences.tillFocus())
    showSearch()
    categories.markCategoryOverflow()
    prepareWhenIdle()
    if (!document || listens) return
    listens = true
    availability.installHold()
    installTileTouch(document)
    installLineSwipe(document, { grab: grabLine })
  }

  function drawCatalogue(): Markup {
    const shown = deps.needsShift() ? [deps.shiftGate()] : [head(), ...grid()]
    return live('section', { class: 'catalog-pane' }, shown)
  }

  let catalogue: Markup | undefined

  function renderPos(): Markup {
    // Who rings something up looks at the basket: the tiles follow in a moment.
    if (!page.isTapRender || !catalogue) {
      catalogue = drawCatalogue()
      queueMicrotask(afterRender)
    }
    return live('main', { class: 'main till', 'data-live': true }, catalogue, pane.renderBasket())
  }

  // ---------- the search field ----------

  /** Writes the search text into its field, and not into the markup: so the field stays while somebody types or scans. */
  function showSearch(): void {
    const field = document?.querySelector<HTMLInputElement>('#search')
    if (field && field.value !== page.search) field.value = page.search
  }

  function onSearch(field: HTMLInputElement): void {
    searchFor(page, field.value)
    clearTimeout(searching)
    searching = setTimeout(client.render, SEARCH_PAUSE)
  }

  /** Enter on a whole barcode or SKU adds what it names; true when it did. */
  function onSearchEnter(field: HTMLInputElement): boolean {
    if (deps.needsShift()) return false
    const typed = field.value
    searchFor(page, '')
    if (!basket.addByCode(typed)) {
      searchFor(page, typed)
      // The next code scanned replaces the one that nothing has.
      field.select()
      return false
    }
    clearTimeout(searching)
    client.render()
    deps.scheduleCart()
    return true
  }

  const actions: ActionTable = {
    'expand-basket': () => {
      expandBasket(page, true)
      client.render()
    },
    'collapse-basket': () => {
      expandBasket(page, false)
      client.render()
    },
  }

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
