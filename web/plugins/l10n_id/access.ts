/*
 * Draws the list of accesses and the log of calls, and runs the dialogs that create, show and
 * revoke an access. The drawing functions get their data as arguments, while the dialogs ask
 * `loadedAccesses` when they are opened, so no list is kept here that could go stale. Rows and
 * buttons carry action names, which the returned table maps to handlers. Creating goes from the
 * form through a POST to the sheet with the token, then a reload; revoking sends a DELETE, closes
 * the sheet and reloads.
 */
import { endOfDay } from '../../../shared/core/business-day.ts'
import { isActive } from '../../../shared/core/validate.ts'
import { nameOfStore } from '../../../shared/state/store-name.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { field, fieldGroup } from '../../ui/fields.ts'
import { checkedValues, formText } from '../../ui/forms.ts'
import { html, joinFacts, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { ghost, listGroup, listRow, statusLine, summaryRow } from '../../ui/kit.ts'
import { notice } from '../../ui/states.ts'
import { tickRows } from '../../ui/tick-rows.ts'
import { type Access, API_ROOT, type LoggedCall } from './answers.ts'
import { formatCount, formatMoment, taxText } from './words.ts'

/** The accesses by which the tax office reads the shop's figures, and a log of its calls. */

const MAX_LABEL = 80

/**
 * Both functions are called anew on each use, so the caller may replace its loaded data at any
 * time.
 */
interface AccessDeps {
  document: Document
  /** The accesses that were loaded last, and the store that is shown. */
  loadedAccesses(): { accesses: readonly Access[]; storeId: string }
  /**
   * Revoking waits for this promise; creating an access doesn't.
   */
  reload(): Promise<unknown>
}

type AccessClient = Pick<Client, 'state' | 'request' | 'now' | OpensSheets>

export function createAccesses(client: AccessClient, { document, loadedAccesses, reload }: AccessDeps) {
  // Names are looked up in the current state and keep the order of the ids.
  const shopNames = (ids: readonly string[]) => ids.map((id) => nameOfStore(client.state, id)).join(', ')

  // Revocation is tested first, so an access that was revoked and has since expired still shows as
  // revoked.
  function accessState({ revokedAt, expiresAt }: Access): Markup {
    if (revokedAt) return statusLine(taxText('access.revoked'), 'off')
    // An access without an expiry date never expires. The moment of expiry already counts as
    // expired: with both times at 10:00:00, `<=` holds.
    const isExpired = expiresAt !== undefined && Date.parse(expiresAt) <= Date.parse(client.now())
    return isExpired ? statusLine(taxText('access.expired'), 'error') : statusLine(taxText('access.active'))
  }

  function accessList(accesses: readonly Access[]): Markup {
    const rows = accesses.map((access) =>
      listRow({
        title: access.label,
        subtitle: joinFacts([
          `${access.prefix}…`,
          shopNames(access.storeIds),
          taxText('access.lastUsed', { when: formatMoment(access.lastUsedAt) }),
        ]),
        leading: uiIcon('lock'),
        trailing: accessState(access),
        action: 'fiscal-access',
        id: access.id,
      }),
    )
    // Added after the accesses, so the list offers a new access even when there are none yet.
    const add = listRow({ title: taxText('access.new'), leading: uiIcon('plus'), action: 'fiscal-access-new' })
    return html`<p class="muted">${taxText('access.help')}</p>${listGroup([...rows, add])}`
  }

  function callLog(calls: readonly LoggedCall[]): Markup {
    // `fiscal-reload` isn't in the table returned below, so whoever registers that table has to
    // provide this action too.
    const refresh = listRow({
      title: taxText('log.refresh'),
      leading: uiIcon('sync'),
      action: 'fiscal-reload',
      chevron: false,
    })
    // The count is renamed because `rows` is the list being built. It is compared with undefined,
    // so a call that returned 0 rows still says so. Statuses below 300 get the check icon: 200
    // does, while 304 and 403 get the alert.
    const rows = calls.map(({ at, route, status, storeId, code, rows: rowCount }) =>
      listRow({
        title: `${route} · ${status}`,
        subtitle: joinFacts([
          formatMoment(at),
          storeId && shopNames([storeId]),
          code,
          rowCount !== undefined && taxText('log.rows', { count: formatCount(rowCount) }),
        ]),
        leading: uiIcon(status < 300 ? 'check' : 'alert'),
      }),
    )
    // The refresh row is kept out of `rows`, so the test for an empty log counts calls only.
    return html`<p class="muted">${taxText('log.help')}</p>${listGroup([refresh, ...rows])}${!rows.length && html`<p class="muted">${taxText('log.empty')}</p>`}`
  }

  /** Shows the token of a new access. Once this sheet is closed, nobody can read it again. */
  function showOnce(label: string, token: string): void {
    const copy = ghost(taxText('access.copy'), 'fiscal-copy', { icon: 'documents' })
    // Read-only, but still selectable. `copyToken` finds the field by its `data-fiscal-token`
    // attribute, so the two must change together.
    const tokenField = field('fiscalToken', taxText('access.token'), token, 'textarea', {
      full: true,
      autocomplete: 'off',
      attrs: { readonly: true, spellcheck: 'false', autocapitalize: 'off', 'data-fiscal-token': true },
    })
    // Passed as the submit handler: the button only confirms that the token was noted, and sends
    // nothing.
    const close = () => {
      client.closeModal()
      client.render()
    }
    client.showModal(
      taxText('access.created', { name: label }),
      html`${notice(taxText('access.shownOnce'), 'warn')}${tokenField}${copy}`,
      close,
      { kind: 'page', submit: taxText('access.done'), cancel: t('common.close'), name: 'fiscal-token' },
    )
  }

  // Reads the token from the open sheet, so no variable has to hold it after the sheet is gone.
  // Without the field it does nothing.
  async function copyToken(): Promise<void> {
    const token = document.querySelector<HTMLTextAreaElement>('[data-fiscal-token]')
    if (!token) return
    // Selected before the clipboard is tried: if writing is refused, the text is already marked
    // for copying by hand, as the error toast asks.
    token.select()
    try {
      await navigator.clipboard.writeText(token.value)
      client.toast(taxText('access.copied'))
    } catch {
      client.toast(taxText('access.copyManual'), { error: true })
    }
  }

  /** Opens the form for a new access. */
  function newAccess(): void {
    const { storeId } = loadedAccesses()
    // Only active stores are offered, with the shown one ticked at first.
    const shops = tickRows('storeIds', client.state.stores.filter(isActive), [storeId])
    // Both checks throw before the request, so an access without a label or a store is never sent.
    const save = async (form: HTMLFormElement) => {
      const [label, day] = [formText(form, 'label'), formText(form, 'expiresAt')]
      const storeIds = checkedValues(form, 'storeIds')
      if (!label) throw new Error(taxText('access.labelRequired'))
      if (!storeIds.length) throw new Error(taxText('access.storeRequired'))
      // With no day chosen, `expiresAt` is left out altogether instead of being sent as an empty
      // string.
      const request = { label, storeIds, ...(day && { expiresAt: endOfDay(day) }) }
      const created = (await client.request('POST', `${API_ROOT}/auditors`, request)) as {
        label?: string
        token?: string
      }
      // Shown before the list is loaded again, since the token is sent only once.
      showOnce(created.label ?? label, created.token ?? '')
      // Not awaited, so that saving ends once the token is on screen and doesn't wait for the
      // list.
      void reload()
    }
    const body = [
      field('label', taxText('access.label'), '', 'text', {
        required: true,
        full: true,
        attrs: { maxlength: MAX_LABEL },
      }),
      fieldGroup(taxText('access.stores'), shops, { help: taxText('access.storesHelp') }),
      field('expiresAt', taxText('access.expiresAt'), '', 'date', { full: true, help: taxText('access.expiresHelp') }),
    ]
    client.showModal(taxText('access.new'), body, save, { kind: 'page', name: 'fiscal-access-new' })
  }

  /** Opens an access, with a button that revokes it. */
  function accessDetail(id: string | undefined): void {
    // Searches the list loaded last. If a reload has dropped the access since the row was drawn,
    // nothing opens.
    const access = loadedAccesses().accesses.find((row) => row.id === id)
    if (!access) return
    const { label, prefix, storeIds, createdAt, expiresAt, lastUsedAt, lastIp, revokedAt } = access
    const rows = [
      summaryRow(taxText('access.prefix'), `${prefix}…`),
      summaryRow(taxText('access.stores'), shopNames(storeIds)),
      summaryRow(taxText('access.createdAt'), formatMoment(createdAt)),
      summaryRow(taxText('access.expiresAt'), formatMoment(expiresAt)),
      summaryRow(
        taxText('access.lastUsedLabel'),
        lastUsedAt ? joinFacts([formatMoment(lastUsedAt), lastIp]) : taxText('access.never'),
      ),
    ]
    // The sheet closes and the toast appears only after the server has accepted the DELETE; a
    // failed request throws before both. The reload then brings the new state into the list.
    const revoke = async () => {
      // Encoding keeps the id a single path segment, whatever characters it holds.
      await client.request('DELETE', `${API_ROOT}/auditors/${encodeURIComponent(access.id)}`)
      client.closeModal()
      client.toast(taxText('access.revokedToast', { name: label }))
      await reload()
    }
    // A revoked access gets null in place of the handler, so it can be read here but not revoked
    // again.
    client.showModal(
      label,
      html`${accessState(access)}<div class="tax-facts">${rows}</div>`,
      revokedAt ? null : revoke,
      {
        kind: 'sheet',
        name: 'fiscal-access',
        danger: true,
        submit: taxText('access.revoke'),
      },
    )
  }

  // The keys must match the `action` names given to the rows and the copy button above.
  const actions: ActionTable = {
    'fiscal-access-new': newAccess,
    'fiscal-access': ({ dataset }) => accessDetail(dataset.id),
    'fiscal-copy': copyToken,
  }
  return { accessList, callLog, actions }
}
