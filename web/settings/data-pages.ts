/*
 * Builds two settings pages that keep no state of their own: they read the client's envelope,
 * state and list limit anew when they are drawn. The first joins sync actions, conflicts, unsent
 * commands and panels of other screens. The second walks the log from its newest end, and marks
 * the point before which this device may lack rows.
 */
import { dayWindow, shiftDay } from '../../shared/core/business-day.ts'
import { localDay } from '../../shared/core/time.ts'
import { heldDays } from '../../shared/state/lists.ts'
import type { AuditRow } from '../../shared/state/model.ts'
import type { Client } from '../client/client.ts'
import { pendingCount } from '../device/sync/sync.ts'
import { DAY_MONTH_YEAR, formatDate, formatNumber, t } from '../i18n.ts'
import { commandLabel, conflictRows } from '../shell/refused-row.ts'
import { fieldGroup } from '../ui/fields.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice, PAGE_SIZE, showMore } from '../ui/states.ts'
import { type ListColumn, rowCells, table } from '../ui/tables.ts'
import { changeLines } from './log-changes.ts'
import type { SettingsPage } from './settings-page.ts'

/** The pages for synchronisation and for the audit log, where an owner looks if something seems missing. */

const SHOWN_COMMANDS = 20
/** Without the rows that "Show more" adds. */
const SHOWN_AUDIT = 100

interface DataDeps {
  /** Panels of other screens, in order. Each may be empty. */
  panels: readonly (() => Content)[]
  /** The name that the owner gave another device. */
  deviceName(id: string): string | undefined
}

/**
 * conflictRows is handed the same object, so narrowing this type must also leave what that
 * function reads.
 */
type DataClient = Pick<Client, 'envelope' | 'state' | 'page' | 'role' | 'errorText' | 'money' | 'now'>

export function createDataPages(client: DataClient, deps: DataDeps) {
  // Is given the whole outbox, while syncBody lists at most 20 of its commands, so the number can
  // be higher than the rows shown.
  const unsentCount = () => pendingCount(client.envelope?.outbox ?? [])

  function syncActions(): Markup {
    const { demo, principal } = client.envelope ?? {}
    const row = (icon: IconName, title: string, action: string) => listRow({ leading: uiIcon(icon), title, action })
    // A condition that fails leaves a falsy value in place of its row. Enrolling needs all three:
    // no demo, a principal that isn't a device, and the role of owner.
    return listGroup([
      row('sync', t('shell.sync'), 'sync'),
      row('download', t('settings.sync.export'), 'export-backup'),
      row('upload', t('settings.sync.import'), 'import-backup'),
      !demo && row('link', t('settings.sync.reconnect'), 'reconnect'),
      !demo &&
        principal?.kind !== 'device' &&
        client.role() === 'owner' &&
        row('device', t('settings.sync.enroll'), 'enroll-device'),
    ])
  }

  function syncBody(): Content {
    const { demo, lastSync, outbox = [], conflicts = [] } = client.envelope ?? {}
    const { lastError } = client.page
    // Slicing before reversing keeps the end of the outbox: of 25 commands the last 20 are listed,
    // the 25th first and the 6th last.
    const unsent = [...outbox]
      .slice(-SHOWN_COMMANDS)
      .reverse()
      .map(({ type, at }) => listRow({ title: commandLabel(type), subtitle: formatDate(at) }))
    const rows = [...conflictRows(client, conflicts), ...unsent]
    return [
      fieldGroup(
        t('settings.sync.title'),
        listGroup([
          listRow({ title: t('settings.sync.pending'), trailing: formatNumber(unsentCount()) }),
          listRow({ title: t('settings.sync.last'), trailing: formatDate(lastSync) }),
        ]),
      ),
      !!lastError && notice(lastError, 'error'),
      demo && notice(t('settings.sync.demo')),
      syncActions(),
      rows.length > 0 && listGroup(rows),
      deps.panels.map((panel) => panel()),
    ]
  }

  const sync: SettingsPage = {
    icon: 'sync',
    title: () => t('settings.tab.sync'),
    summary: () =>
      client.envelope?.demo
        ? t('office.sub.demo')
        : `${t('settings.sync.pending')}${t('common.colon')}${formatNumber(unsentCount())}`,
    body: syncBody,
  }

  const audit: SettingsPage = {
    icon: 'audit',
    title: () => t('settings.tab.audit'),
    body() {
      // The order decides: this device is recognised by its own id first, then a name given by the
      // owner is used, and a general text covers the rest.
      const deviceLabel = (id: string) =>
        id === client.envelope?.deviceId
          ? t('settings.audit.thisOne')
          : (deps.deviceName(id) ?? t('settings.audit.another'))
      // This device has only part of the log of older days.
      const days = heldDays(client.state, 'audit')
      // Today counts as one of the held days: with 7 days, the shift is 1 − 7 = −6, and the window
      // of that day gives the starting time.
      const completeSince = days ? dayWindow(shiftDay(localDay(Date.parse(client.now())), 1 - days)).from : ''
      const { audit: log } = client.state
      // The list limit already contains one PAGE_SIZE, which SHOWN_AUDIT replaces here. A limit of
      // one PAGE_SIZE therefore shows 100 rows, and a limit of two shows 100 + PAGE_SIZE.
      const shownCount = SHOWN_AUDIT + client.page.listLimit - PAGE_SIZE
      // The slice is a copy, so reversing it in place doesn't turn round the log in the client's
      // state.
      const shownRows = log.slice(-shownCount).reverse()
      // Late changes have older dates, and stand between newer ones.
      const olderIndex = shownRows.findLastIndex(({ at }) => at >= completeSince) + 1
      const columns: readonly ListColumn<AuditRow>[] = [
        {
          label: t('common.date'),
          className: 'log-time',
          cell: ({ at }) => formatDate(at),
        },
        {
          label: t('settings.audit.operation'),
          card: 'title',
          cell: ({ type, data }) => [commandLabel(type), changeLines(data, client.money)],
        },
        { label: t('settings.audit.actor'), named: true, cell: ({ actor }) => staffName(client.state, actor) },
        {
          label: t('settings.audit.device'),
          named: true,
          className: 'log-device',
          cell: ({ deviceId }) => (deviceId && deviceId !== 'server' ? deviceLabel(deviceId) : '—'),
        },
      ]
      const completeSinceRow = html`<tr><td colspan="${columns.length}" class="muted"><small>${t('settings.audit.since', { date: formatDate(completeSince, DAY_MONTH_YEAR) })}</small></td></tr>`
      // A null entry stands for the row that says since when the log is complete. If the rows are
      // from the 9th, 3rd, 8th and 2nd, and the log is complete since the 5th, the last complete
      // row has index 2, so null goes in at 3, just before the 2nd. If none of the shown rows
      // comes after that point, there is no null.
      const rows =
        olderIndex < shownRows.length
          ? [...shownRows.slice(0, olderIndex), null, ...shownRows.slice(olderIndex)]
          : shownRows
      return [
        table(columns, rows, (row) => (row ? html`<tr>${rowCells(columns, row)}</tr>` : completeSinceRow)),
        showMore(log.length, shownRows.length),
      ]
    },
  }

  return { sync, audit }
}
