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
import { type Access, type LoggedCall, ROOT } from './answers.ts'
import { count, moment, x } from './words.ts'

/** Who of the tax office may read the shop's figures, and each call that they made. */

const LONGEST_LABEL = 80

interface AccessDeps {
  document: Document
  /** The accesses as they were read last, and the shop they were read for. */
  known(): { accesses: readonly Access[]; storeId: string }
  reload(): Promise<unknown>
}

type AccessClient = Pick<Client, 'state' | 'request' | 'now' | OpensSheets>

export function createAccesses(client: AccessClient, { document, known, reload }: AccessDeps) {
  const shopNames = (ids: readonly string[]) => ids.map((id) => nameOfStore(client.state, id)).join(', ')

  function stateOf({ revokedAt, expiresAt }: Access): Markup {
    if (revokedAt) return statusLine(x('access.revoked'), 'off')
    const isOver = expiresAt !== undefined && Date.parse(expiresAt) <= Date.parse(client.now())
    return isOver ? statusLine(x('access.expired'), 'error') : statusLine(x('access.active'))
  }

  function list(accesses: readonly Access[]): Markup {
    const rows = accesses.map((access) =>
      listRow({
        title: access.label,
        subtitle: joinFacts([
          `${access.prefix}…`,
          shopNames(access.storeIds),
          x('access.lastUsed', { when: moment(access.lastUsedAt) }),
        ]),
        leading: uiIcon('lock'),
        trailing: stateOf(access),
        action: 'fiscal-access',
        id: access.id,
      }),
    )
    const add = listRow({ title: x('access.new'), leading: uiIcon('plus'), action: 'fiscal-access-new' })
    return html`<p class="muted">${x('access.help')}</p>${listGroup([...rows, add])}`
  }

  function journal(calls: readonly LoggedCall[]): Markup {
    const refresh = listRow({
      title: x('log.refresh'),
      leading: uiIcon('sync'),
      action: 'fiscal-reload',
      chevron: false,
    })
    const rows = calls.map(({ at, route, status, storeId, code, rows: found }) =>
      listRow({
        title: `${route} · ${status}`,
        subtitle: joinFacts([
          moment(at),
          storeId && shopNames([storeId]),
          code,
          found !== undefined && x('log.rows', { count: count(found) }),
        ]),
        leading: uiIcon(status < 300 ? 'check' : 'alert'),
      }),
    )
    return html`<p class="muted">${x('log.help')}</p>${listGroup([refresh, ...rows])}${!rows.length && html`<p class="muted">${x('log.empty')}</p>`}`
  }

  /** The token lives in this sheet only: once it is closed, nobody can read it again. */
  function showOnce(label: string, token: string): void {
    const copy = ghost(x('access.copy'), 'fiscal-copy', { icon: 'documents' })
    const shown = field('fiscalToken', x('access.token'), token, 'textarea', {
      full: true,
      autocomplete: 'off',
      attrs: { readonly: true, spellcheck: 'false', autocapitalize: 'off', 'data-fiscal-token': true },
    })
    const done = () => {
      client.closeModal()
      client.render()
    }
    client.showModal(
      x('access.created', { name: label }),
      html`${notice(x('access.shownOnce'), 'warn')}${shown}${copy}`,
      done,
      { kind: 'page', submit: x('access.done'), cancel: t('common.close'), name: 'fiscal-token' },
    )
  }

  async function copyToken(): Promise<void> {
    const token = document.querySelector<HTMLTextAreaElement>('[data-fiscal-token]')
    if (!token) return
    token.select()
    try {
      await navigator.clipboard.writeText(token.value)
      client.toast(x('access.copied'))
    } catch {
      client.toast(x('access.copyManual'), { error: true })
    }
  }

  function newAccess(): void {
    const { storeId } = known()
    const shops = tickRows('storeIds', client.state.stores.filter(isActive), [storeId])
    const save = async (form: HTMLFormElement) => {
      const [label, day] = [formText(form, 'label'), formText(form, 'expiresAt')]
      const storeIds = checkedValues(form, 'storeIds')
      if (!label) throw new Error(x('access.labelRequired'))
      if (!storeIds.length) throw new Error(x('access.storeRequired'))
      const asked = { label, storeIds, ...(day && { expiresAt: endOfDay(day) }) }
      const made = (await client.request('POST', `${ROOT}/auditors`, asked)) as { label?: string; token?: string }
      // Shown at once: the token is told this one time, whatever becomes of the list.
      showOnce(made.label ?? label, made.token ?? '')
      void reload()
    }
    const body = [
      field('label', x('access.label'), '', 'text', {
        required: true,
        full: true,
        attrs: { maxlength: LONGEST_LABEL },
      }),
      fieldGroup(x('access.stores'), shops, { help: x('access.storesHelp') }),
      field('expiresAt', x('access.expiresAt'), '', 'date', { full: true, help: x('access.expiresHelp') }),
    ]
    client.showModal(x('access.new'), body, save, { kind: 'page', name: 'fiscal-access-new' })
  }

  function accessDetail(id: string | undefined): void {
    const access = known().accesses.find((row) => row.id === id)
    if (!access) return
    const { label, prefix, storeIds, createdAt, expiresAt, lastUsedAt, lastIp, revokedAt } = access
    const rows = [
      summaryRow(x('access.prefix'), `${prefix}…`),
      summaryRow(x('access.stores'), shopNames(storeIds)),
      summaryRow(x('access.createdAt'), moment(createdAt)),
      summaryRow(x('access.expiresAt'), moment(expiresAt)),
      summaryRow(x('access.lastUsedLabel'), lastUsedAt ? joinFacts([moment(lastUsedAt), lastIp]) : x('access.never')),
    ]
    const revoke = async () => {
      await client.request('DELETE', `${ROOT}/auditors/${encodeURIComponent(access.id)}`)
      client.closeModal()
      client.toast(x('access.revokedToast', { name: label }))
      await reload()
    }
    client.showModal(label, html`${stateOf(access)}<div class="tax-facts">${rows}</div>`, revokedAt ? null : revoke, {
      kind: 'sheet',
      name: 'fiscal-access',
      danger: true,
      submit: x('access.revoke'),
    })
  }

  const actions: ActionTable = {
    'fiscal-access-new': newAccess,
    'fiscal-access': ({ dataset }) => accessDetail(dataset.id),
    'fiscal-copy': copyToken,
  }
  return { list, journal, actions }
}
