import { heldDays, type ListName } from '../../shared/state/lists.ts'
import type { State } from '../../shared/state/model.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { showMore } from '../ui/states.ts'

/** "Show more", or after the last row how many days this device stores. */
export function listEnd(state: State, list: ListName, total = 0, visibleCount = total): Markup | '' {
  const days = heldDays(state, list)
  if (total > visibleCount || days === null) return showMore(total, visibleCount)
  return html`<p class="muted">${t('history.keeps', { count: days })}</p>`
}
