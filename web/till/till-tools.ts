import type { ActionTable, Client } from '../app/client.ts'
import { html, type Markup, raw } from '../ui/html.ts'
import type { IconName } from '../ui/icons.ts'
import { dataAttr, iconButton } from '../ui/kit.ts'
import { TILE_SIZES, type TileSize, type TillPreferences } from './preferences.ts'

const SIZE_ICONS: Readonly<Record<TileSize, IconName>> = { compact: 'grid', normal: 'tiles', list: 'list' }

const DROP = raw(
  '<svg class="ui-icon" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linejoin="round" aria-hidden="true"><path d="M12 3.5c3.6 4 6 7.1 6 10.4a6 6 0 0 1-12 0c0-3.3 2.4-6.4 6-10.4zM6.2 13h11.6"/></svg>',
)

/** How this device shows its tiles. A phone only keeps one switch between list and cards. */
export function createTillTools(client: Pick<Client, 't' | 'page' | 'render'>, preferences: TillPreferences) {
  const { t } = client

  function colorToggle(): Markup {
    const label = t('till.colorByCategory')
    const on = preferences.tileColorMode() === 'category'
    return html`<button type="button" class="icon-button wide-only" ${dataAttr('tile-colors')} aria-label="${label}" title="${label}" aria-pressed="${String(on)}">${DROP}</button>`
  }

  function tillTools(): Markup {
    const size = preferences.tileSize()
    const focus = preferences.tillFocus()
    const next: TileSize = size === 'list' ? 'compact' : 'list'
    const sizes = TILE_SIZES.map((id) =>
      iconButton(SIZE_ICONS[id], t(`till.tile.${id}`), 'tile-size', { id, pressed: id === size }),
    )
    return html`<div class="tool-group wide-only" role="group" aria-label="${t('till.tileSize')}">${sizes}</div>${iconButton(
      SIZE_ICONS[next],
      `${t('till.tileSize')}: ${t(`till.tile.${next}`)}`,
      'tile-view',
      { id: next, className: 'phone-only' },
    )}${colorToggle()}${iconButton(
      focus ? 'focus-exit' : 'focus',
      t(focus ? 'till.focusExit' : 'till.focusEnter'),
      'till-focus',
      {
        pressed: focus,
        className: 'wide-only',
      },
    )}`
  }

  function setTileSize({ dataset }: HTMLElement): void {
    preferences.saveTileSize(dataset.id ?? '')
    client.render()
  }

  const actions: ActionTable = {
    'tile-size': setTileSize,
    'tile-view': setTileSize,
    'tile-colors': () => {
      preferences.saveTileColorMode(preferences.tileColorMode() === 'category' ? 'item' : 'category')
      client.render()
    },
    'till-focus': () => {
      preferences.saveTillFocus(!preferences.tillFocus())
      client.page.navOpen = false
      client.render()
    },
  }

  return { tillTools, actions }
}
