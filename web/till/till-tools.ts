/*
 * Draws the buttons beside the search field and the sheet with the rarer settings, and saves what
 * is chosen there. The current values are read from `preferences` when something is drawn or
 * pressed and aren't kept here. A change therefore has to be saved first, and then `showTill`
 * closes the sheet and redraws the till from the new values.
 */
import type { ActionTable, Client } from '../client/client.ts'
import { setMenuOpen } from '../client/on-screen.ts'
import { type Content, html, type Markup, raw } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { ghost, iconButton, listGroup, listRow, segmented } from '../ui/kit.ts'
import { TILE_SIZES, type TileSize, type TillPreferences } from './preferences.ts'

/**
 * Typed by `TileSize`, so a new size doesn't compile until it has an icon.
 */
const SIZE_ICONS: Readonly<Record<TileSize, IconName>> = { compact: 'grid', normal: 'tiles', list: 'list' }

const DROP_ICON = raw(
  '<svg class="ui-icon" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linejoin="round" aria-hidden="true"><path d="M12 3.5c3.6 4 6 7.1 6 10.4a6 6 0 0 1-12 0c0-3.3 2.4-6.4 6-10.4zM6.2 13h11.6"/></svg>',
)

interface ToolsDeps {
  preferences: TillPreferences
  /** Rows that other parts add. */
  moreTools(): Content
  /** Both start arranging the tiles. The button is shown if there is room. */
  editButton(): Content
  editRow(): Content
  /** The number of items, and the store. */
  catalogueSummary(): string
}

type ToolsClient = Pick<Client, 't' | 'page' | 'render' | 'showModal' | 'closeModal'>

/** Sets how this device shows the tiles. Rare settings are behind the "more" button. */
export function createTillTools(client: ToolsClient, deps: ToolsDeps) {
  const { t } = client
  const { preferences } = deps

  // The first button shows the layout it leads to, not the current one. From `list` it goes to
  // `compact`, and from `compact` or `normal` to `list`, so `normal` can be chosen only in the
  // sheet.
  function tillTools(): Markup {
    const next: TileSize = preferences.tileSize() === 'list' ? 'compact' : 'list'
    const layout = `${t('till.tileSize')}${t('common.colon')}${t(`till.tile.${next}`)}`
    return html`${iconButton(SIZE_ICONS[next], layout, 'tile-view', { id: next })}${deps.editButton()}${ghost(t('pos.scan'), 'scan', { icon: 'scan' })}${iconButton('more-vert', t('till.moreTools'), 'till-more')}`
  }

  // The sheet is a snapshot of the settings at the moment it opens. It needs no update, since the
  // actions for size, colours and focus close it.
  function openMoreTools(): void {
    const sizes = segmented({
      label: t('till.tileSize'),
      action: 'tile-size',
      value: preferences.tileSize(),
      options: TILE_SIZES.map((id) => ({ id, label: t(`till.tile.${id}`), icon: SIZE_ICONS[id] })),
    })
    const byCategory = preferences.tileColorMode() === 'category'
    const focus = preferences.tillFocus()
    // The row for focus is false on phones and is then left out.
    const rows = [
      deps.editRow(),
      deps.moreTools(),
      listRow({
        leading: DROP_ICON,
        title: t('till.colorByCategory'),
        trailing: byCategory && uiIcon('check'),
        chevron: false,
        action: 'tile-colors',
        attrs: { 'aria-pressed': String(byCategory) },
      }),
      // On phones, the till always fills the screen.
      !preferences.phoneWidth() &&
        listRow({
          leading: uiIcon(focus ? 'focus-exit' : 'focus'),
          title: t(focus ? 'till.focusExit' : 'till.focusEnter'),
          chevron: false,
          action: 'till-focus',
        }),
    ]
    const body = html`<div class="full till-more"><h3>${t('till.tileSize')}</h3>${sizes}${listGroup(rows)}<p class="muted">${deps.catalogueSummary()}</p></div>`
    // There is no form to submit, hence the null and the missing footer: the rows work through
    // their actions.
    client.showModal(t('till.moreTools'), body, null, { kind: 'sheet', footer: false, name: 'till-more' })
  }

  // Also runs for the quick button outside the sheet, when this sheet needn't be open.
  function showTill(): void {
    client.closeModal()
    client.render()
  }

  // Serves the sizes in the sheet and the quick button alike, as both carry the size as their id.
  // Without an id, '' is passed on to `preferences`.
  function setTileSize({ dataset }: HTMLElement): void {
    preferences.saveTileSize(dataset.id ?? '')
    showTill()
  }

  const actions: ActionTable = {
    'till-more': openMoreTools,
    'tile-size': setTileSize,
    'tile-view': setTileSize,
    'tile-colors': () => {
      // A switch between two modes: anything other than `category` turns into `category`.
      preferences.saveTileColorMode(preferences.tileColorMode() === 'category' ? 'item' : 'category')
      showTill()
    },
    'till-focus': () => {
      preferences.saveTillFocus(!preferences.tillFocus())
      // Closes the menu in both directions, on entering focus and on leaving it.
      setMenuOpen(client.page, false)
      showTill()
    },
  }

  return { tillTools, actions }
}
