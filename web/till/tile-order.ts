import type { CatalogOrder } from '../../shared/catalogue/layout.ts'
import { storeFavorites } from '../../shared/catalogue/tiles.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { ActionTable } from '../client/client.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import type { SheetClient } from './availability-sheet.ts'
import { ALL_ITEMS, FAVORITES, sortByPlace } from './tile-catalogue.ts'
import { installDrag } from './tile-drag.ts'
import { flipTiles, type TileRects, tileIds, tileRects } from './tile-slides.ts'

/** Arranges the tiles and each store's favourites. */

export function createTileOrder(client: SheetClient, document: Document) {
  const { t, page } = client
  let editing = false

  const favorites = () => storeFavorites(client.state, page.activeStore)
  const isFavorite = (itemId: string) => favorites().some((row) => row.itemId === itemId)
  const onFavorites = () => page.category === FAVORITES

  function arrange(items: readonly Item[]): readonly Item[] {
    if (onFavorites()) {
      return favorites().flatMap((row, index, all) => {
        // Favourites may include several variants of an item, which has one tile.
        const isFirst = all.findIndex((other) => other.itemId === row.itemId) === index
        return isFirst ? (findById(items, row.itemId) ?? []) : []
      })
    }
    return sortByPlace(items)
  }

  // ---------- storing ----------

  /** Animates the tiles from their earlier positions. */
  function redraw(before: TileRects): void {
    client.render()
    flipTiles(document, before)
  }

  async function reorder(data: CatalogOrder, before: TileRects): Promise<void> {
    try {
      await client.command('catalog.reorder', data)
    } catch (error) {
      client.toast(client.errorText(error), { error: true })
    }
    redraw(before)
  }

  const setFavorites = (rows: ReturnType<typeof favorites>, before: TileRects) =>
    reorder({ target: 'favorites', storeId: page.activeStore, favorites: rows }, before)

  /** Saves the order of the tiles. */
  function commitOrder(ids: readonly string[], before: TileRects): Promise<void> {
    if (onFavorites()) {
      const rows = ids.flatMap((id) => favorites().filter((row) => row.itemId === id))
      return setFavorites(rows, before)
    }
    const categoryId = page.category === ALL_ITEMS ? {} : { categoryId: page.category }
    return reorder({ target: 'items', ids: [...ids], ...categoryId }, before)
  }

  function move({ dataset }: HTMLElement): unknown {
    const ids = tileIds(document)
    const from = ids.indexOf(dataset.id ?? '')
    const to = from + Number(dataset.step)
    const [moved, other] = [ids[from], ids[to]]
    if (moved === undefined || other === undefined) return undefined
    ids[from] = other
    ids[to] = moved
    return commitOrder(ids, tileRects(document))
  }

  function toggleFavorite({ dataset }: HTMLElement): unknown {
    const itemId = dataset.id ?? ''
    const rows = favorites()
    const others = rows.filter((row) => row.itemId !== itemId)
    return setFavorites(others.length < rows.length ? others : [...rows, { itemId }], tileRects(document))
  }

  // ---------- the mode ----------

  function toggle(): void {
    if (!client.can('catalog.write')) return
    const before = tileRects(document)
    editing = !editing
    client.closeModal()
    redraw(before)
  }

  /** Drawn over the picture while arranging. */
  function controls(item: Item, drawnIds: readonly string[]): Markup {
    const button = (icon: IconName, label: string, action: string, attrs: Markup | false = false, mark = '') =>
      html`<span role="button" tabindex="0" class="${classes('tile-control', mark)}" data-no-hold data-action="${action}" data-id="${item.id}" aria-label="${label}" title="${label}" ${attrs}>${uiIcon(icon)}</span>`
    const favorite = isFavorite(item.id)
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
    on: () => editing && page.view === 'pos' && !page.search,
    dropped: (before) => commitOrder(tileIds(document), before),
  })

  const actions: ActionTable = { 'tile-edit': toggle, 'tile-move': move, 'tile-favorite': toggleFavorite }
  return {
    editing: () => editing,
    leave: () => {
      editing = false
    },
    isFavorite,
    arrange,
    controls,
    actions,
  }
}
