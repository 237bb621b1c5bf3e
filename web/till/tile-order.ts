/*
 * Sorts the items for the tile grid and saves new arrangements, either of the items or of the
 * active store's favourites. The move buttons and a dropped tile both end in commitOrder, which
 * takes the complete new list of ids, while the star goes straight to setFavorites. Both routes
 * lead through reorder, which sends the command and then redraws. Tile positions are measured
 * before that redraw, so that flipTiles can animate from them. The editing flag and the items that
 * fix the placement are shared by the functions inside createTileOrder.
 */
import type { CatalogOrder } from '../../shared/catalogue/layout.ts'
import { storeFavorites } from '../../shared/catalogue/tiles.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { ActionTable } from '../client/client.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { createMemo } from '../ui/memo.ts'
import type { SheetClient } from './availability-sheet.ts'
import { ALL_ITEMS, FAVORITES, sortByPlace } from './tile-catalogue.ts'
import { installDrag } from './tile-drag.ts'
import { flipTiles, type TileRects, tileIds, tileRects } from './tile-slides.ts'

/** Arranges the tiles and each store's favourites. */

export function createTileOrder(client: SheetClient, document: Document) {
  const { t, page } = client
  let editing = false
  /** The items in whose order the tiles stand: tiles arranged elsewhere don't move during a sale. */
  let placedItems: readonly Item[] = []
  const sortMemo = createMemo<readonly Item[]>()

  const favorites = () => storeFavorites(client.state, page.activeStore)
  const isFavorite = (itemId: string) => favorites().some((row) => row.itemId === itemId)

  function arrange(items: readonly Item[], category: string): readonly Item[] {
    if (category === FAVORITES) {
      // Favourites keep their stored order and ignore sortOrder. One whose item isn't among the
      // given items yields an empty array, which flatMap drops.
      return favorites().flatMap((row, index, all) => {
        // Favourites may include several variants of an item, which has one tile.
        const isFirst = all.findIndex((other) => other.itemId === row.itemId) === index
        return isFirst ? (findById(items, row.itemId) ?? []) : []
      })
    }
    // The placement is refreshed while arranging or while the basket is empty. If an item's
    // sortOrder changes from 5 to 1 during a sale, it is still sorted by 5 until the basket is
    // empty again. An item without a row in placedItems uses its own sortOrder.
    if (editing || !page.basket.length) placedItems = client.state.items
    // The key holds both arrays that the sort reads; without placedItems in it, a refreshed
    // placement could go unnoticed.
    return sortMemo([items, placedItems], () =>
      sortByPlace(items, (item) => (rowById(placedItems, item.id) ?? item).sortOrder),
    )
  }

  // ---------- storing ----------

  /** Renders the page, and animates the tiles from their earlier positions. */
  function redraw(earlierRects: TileRects): void {
    client.render()
    flipTiles(document, earlierRects)
  }

  // Doesn't reject when the command fails: the error becomes a toast. The redraw runs in both
  // cases, so after a failure the tiles follow the unchanged state again.
  async function reorder(data: CatalogOrder, earlierRects: TileRects): Promise<void> {
    try {
      await client.command('catalog.reorder', data)
    } catch (error) {
      client.toast(client.errorText(error), { error: true })
    }
    redraw(earlierRects)
  }

  const setFavorites = (rows: ReturnType<typeof favorites>, earlierRects: TileRects) =>
    reorder({ target: 'favorites', storeId: page.activeStore, favorites: rows }, earlierRects)

  /** Saves the order of the tiles. */
  function commitOrder(ids: readonly string[], earlierRects: TileRects): Promise<void> {
    if (page.category === FAVORITES) {
      // One tile can stand for several rows, so an id brings along all rows of its item. With rows
      // A1, B, A2 and the ids A, B, the result is A1, A2, B.
      const rows = ids.flatMap((id) => favorites().filter((row) => row.itemId === id))
      return setFavorites(rows, earlierRects)
    }
    const categoryId = page.category === ALL_ITEMS ? {} : { categoryId: page.category }
    return reorder({ target: 'items', ids: [...ids], ...categoryId }, earlierRects)
  }

  function moveOneStep({ dataset }: HTMLElement): unknown {
    const ids = tileIds(document)
    const from = ids.indexOf(dataset.id ?? '')
    const to = from + Number(dataset.step)
    const [moved, other] = [ids[from], ids[to]]
    // At either end the neighbour is undefined and nothing is sent: for the first tile, step -1
    // gives index -1. An id without a tile also starts at -1 and stops here.
    if (moved === undefined || other === undefined) return undefined
    ids[from] = other
    ids[to] = moved
    return commitOrder(ids, tileRects(document))
  }

  function toggleFavorite({ dataset }: HTMLElement): unknown {
    const itemId = dataset.id ?? ''
    const rows = favorites()
    const others = rows.filter((row) => row.itemId !== itemId)
    // Fewer rows without the item means that it was a favourite, and all its rows go, variants
    // included. Otherwise a row without a variant is added at the end.
    return setFavorites(others.length < rows.length ? others : [...rows, { itemId }], tileRects(document))
  }

  // ---------- the mode ----------

  function toggleArranging(): void {
    if (!client.can('catalog.write')) return
    // Has to come before the render, which may move the tiles.
    const earlierRects = tileRects(document)
    editing = !editing
    client.closeModal()
    redraw(earlierRects)
  }

  /** Drawn over the picture while arranging. */
  function controls(item: Item, drawnIds: readonly string[]): Markup {
    const button = (icon: IconName, label: string, action: string, attrs: Markup | false = false, mark = '') =>
      html`<span role="button" tabindex="0" class="${classes('tile-control', mark)}" data-no-hold data-action="${action}" data-id="${item.id}" aria-label="${label}" title="${label}" ${attrs}>${uiIcon(icon)}</span>`
    const favorite = isFavorite(item.id)
    // Search results are no complete order to save, so moving is off during a search, as dragging
    // is in canDrag below.
    const movable = !page.search && drawnIds.includes(item.id)
    return html`<span class="tile-controls">${button('edit', t('avail.editItem', { item: item.name }), 'tile-item-edit')}${button(
      'star',
      t('avail.favorite'),
      'tile-favorite',
      html`aria-pressed="${String(favorite)}"`,
      favorite ? 'active' : '',
    )}${movable && button('back', t('avail.moveEarlier'), 'tile-move', html`data-step="-1"`)}${
      movable && button('back', t('avail.moveLater'), 'tile-move', html`data-step="1"`)
    }</span>`
  }

  installDrag(document, {
    canDrag: () => editing && page.view === 'pos' && !page.search,
    // The new order is read from the document at the drop, so the tiles must already stand in
    // their new places there.
    onDrop: (before) => commitOrder(tileIds(document), before),
  })

  const actions: ActionTable = {
    'tile-edit': toggleArranging,
    'tile-move': moveOneStep,
    'tile-favorite': toggleFavorite,
  }
  return {
    editing: () => editing,
    // Doesn't render, unlike toggleArranging: the screen follows with the next render.
    stopArranging: () => {
      editing = false
    },
    isFavorite,
    arrange,
    controls,
    actions,
  }
}
