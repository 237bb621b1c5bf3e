/*
 * Renders each share as a row and lets a single share be changed by hand. What leaves the sheet is
 * a partial override, which the caller receives through `apply`; combining it with earlier
 * overrides is left to `withOverride`. That function returns a new list and leaves the given one
 * as it was, so the caller has to keep the result.
 */
import type { PoolOverride, PoolShare } from '../../../shared/plugins/team/rows.ts'
import { toHours } from '../../../shared/plugins/team/timesheet.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { activeStaff } from '../../ui/active-staff.ts'
import { field } from '../../ui/fields.ts'
import { formText } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { avatar, listGroup, listRow } from '../../ui/kit.ts'
import { tag } from '../../ui/states.ts'
import { formatDuration } from './clock-status.ts'

/** The shares of a pool, and the sheet that sets a member's time and points by hand. */

export function shareList(
  { money }: Pick<Client, 'money'>,
  shares: readonly PoolShare[],
  { isEditable }: { isEditable: boolean },
): Markup {
  const rows = shares.map((share) => {
    const { staffId, name, minutes, days, points, manual, open, total } = share
    // Open is tested first and hides the manual mark. If neither applies, `mark` is falsy and the
    // title is the name alone.
    const mark = open ? tag(t('plugin.team.pool.open'), 'orange') : manual && tag(t('plugin.team.pool.manual'))
    return listRow({
      title: html`${name}${mark && html` ${mark}`}`,
      subtitle: t('plugin.team.pool.rowSub', { hours: formatDuration(minutes), days, points }),
      leading: avatar(name),
      trailing: html`<b class="amount">${money(total)}</b>`,
      className: 'share-row',
      ...(isEditable && { action: 'pool-edit', id: staffId }),
    })
  })
  return listGroup(rows)
}

type PeopleClient = Pick<Client, 'state' | 'showModal' | 'closeModal'>

/**
 * Opens a sheet for a member whose hours are missing, or who counts for more than others. Without a share, it also asks
 * for the member.
 */
export function editShare(
  client: PeopleClient,
  share: PoolShare | undefined,
  shares: readonly PoolShare[],
  basis: 'hours' | 'days',
  apply: (override: PoolOverride) => unknown,
): void {
  // The select offers just those active members who are not among the shares yet.
  const addableStaff = activeStaff(client).filter(({ id }) => !shares.some(({ staffId }) => staffId === id))
  // The unit follows `basis`: days as they are, or minutes converted to hours. Without a share the
  // field starts empty and is required.
  const workedTime = (share && (basis === 'days' ? share.days : toHours(share.minutes))) ?? ''
  const limits = basis === 'days' ? { min: 0, max: 31, step: 1 } : { min: 0, max: 744, step: 0.01 }
  const staffField =
    !share && field('staffId', t('plugin.team.pool.participants'), '', 'select', { options: addableStaff, full: true })
  const body = html`${staffField}${field('worked', t(`plugin.team.pool.${basis}`), workedTime, 'number', { ...limits, required: !share })}${field('points', t('plugin.team.pool.points'), share?.points ?? 1, 'number', { min: 0, max: 10, step: 1 })}`
  const submit = (form: HTMLFormElement) => {
    const staffId = share?.staffId ?? formText(form, 'staffId')
    // Both values stay strings here, so that an empty field can be told from a typed 0;
    // `Number('')` would be 0 as well.
    const [typedTime, points] = [formText(form, 'worked'), formText(form, 'points')]
    client.closeModal()
    // The time is compared as text with what the field was filled with. With 12 days shown,
    // leaving 12 adds nothing, and typing 10 adds `days: 10`. The key is the basis itself, so the
    // override holds either `hours` or `days` from this sheet.
    apply({
      staffId,
      ...(points !== '' && Number(points) !== share?.points && { points: Number(points) }),
      ...(typedTime !== '' && typedTime !== String(workedTime) && { [basis]: Number(typedTime) }),
    })
  }
  const title = share?.name ?? t('plugin.team.pool.edit')
  client.showModal(title, body, submit, { kind: 'sheet', submit: t('plugin.team.pool.apply'), name: 'pool-edit' })
}

/** Merges the new values into those that were set for the member before. */
export function withOverride(overrides: readonly PoolOverride[], next: PoolOverride): PoolOverride[] {
  const previous = overrides.find(({ staffId }) => staffId === next.staffId)
  // Values set earlier survive unless `next` has the same key. After `hours: 40`, an override with
  // just `points: 2` leaves both in place.
  const merged = { ...previous, ...next }
  // Compares by identity, so exactly the row found above is removed. If there was none, the whole
  // list remains.
  const remaining = overrides.filter((row) => row !== previous)
  // An override made of the id alone, as when the sheet is confirmed unchanged for somebody
  // without earlier values, adds no row.
  return Object.keys(merged).length > 1 ? [...remaining, merged] : remaining
}
