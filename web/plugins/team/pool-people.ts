/*
 * Draws the shares of a pool as a list and opens the sheet in which one share is adjusted. The
 * sheet stores nothing itself: it hands the caller an override with the member's id and the values
 * that were changed. `withOverride` then merges that into the list of overrides, where an entry
 * with nothing but an id is not kept.
 */
import type { PoolOverride, PoolShare } from '../../../shared/plugins/team/rows.ts'
import { hours } from '../../../shared/plugins/team/timesheet.ts'
import { activeStaff } from '../../access/active-staff.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { field } from '../../ui/fields.ts'
import { formText } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { avatar, listGroup, listRow } from '../../ui/kit.ts'
import { tag } from '../../ui/states.ts'
import { duration } from './clock-words.ts'

/** Who gets how much of the pool, and what is set by hand for one of them. */

export function poolPeople(
  { money }: Pick<Client, 'money'>,
  shares: readonly PoolShare[],
  { edit }: { edit: boolean },
): Markup {
  const rows = shares.map((share) => {
    const { staffId, name, minutes, days, points, manual, open, total } = share
    // The mark for an open share takes precedence, so a share that is both open and manual shows
    // only the first.
    const mark = open ? tag(t('plugin.team.pool.open'), 'orange') : manual && tag(t('plugin.team.pool.manual'))
    return listRow({
      title: html`${name}${mark && html` ${mark}`}`,
      subtitle: t('plugin.team.pool.rowSub', { hours: duration(minutes), days, points }),
      leading: avatar(name),
      trailing: html`<b class="amount">${money(total)}</b>`,
      className: 'share-row',
      ...(edit && { action: 'pool-edit', id: staffId }),
    })
  })
  return listGroup(rows)
}

type PeopleClient = Pick<Client, 'state' | 'showModal' | 'closeModal'>

/** Somebody whose hours are missing, or who counts for more than others. Without a share, one chooses who. */
export function editShare(
  client: PeopleClient,
  share: PoolShare | undefined,
  shares: readonly PoolShare[],
  basis: 'hours' | 'days',
  apply: (override: PoolOverride) => unknown,
): void {
  // Members who already have a share are not offered, since they are edited through their own row.
  const others = activeStaff(client).filter(({ id }) => !shares.some(({ staffId }) => staffId === id))
  // `??` replaces only a missing share by an empty field; a share with 0 days still shows 0.
  const worked = (share && (basis === 'days' ? share.days : hours(share.minutes))) ?? ''
  const limits = basis === 'days' ? { min: 0, max: 31, step: 1 } : { min: 0, max: 744, step: 0.01 }
  const who =
    !share && field('staffId', t('plugin.team.pool.participants'), '', 'select', { options: others, full: true })
  const body = html`${who}${field('worked', t(`plugin.team.pool.${basis}`), worked, 'number', { ...limits, required: !share })}${field('points', t('plugin.team.pool.points'), share?.points ?? 1, 'number', { min: 0, max: 10, step: 1 })}`
  const submit = (form: HTMLFormElement) => {
    const staffId = share?.staffId ?? formText(form, 'staffId')
    const [typed, points] = [formText(form, 'worked'), formText(form, 'points')]
    client.closeModal()
    // Only differences are passed on. If the field showed 7.5 hours and just the points go from 1
    // to 2, the override is the id with `points: 2`. An emptied field counts as no change. For a
    // newly added member there are no points to compare with, so even the proposed 1 is included.
    apply({
      staffId,
      ...(points !== '' && Number(points) !== share?.points && { points: Number(points) }),
      ...(typed !== '' && typed !== String(worked) && { [basis]: Number(typed) }),
    })
  }
  const title = share?.name ?? t('plugin.team.pool.edit')
  client.showModal(title, body, submit, { kind: 'sheet', submit: t('plugin.team.pool.apply'), name: 'pool-edit' })
}

/** What was set before stays, but for what is set now. */
export function withOverride(overrides: readonly PoolOverride[], next: PoolOverride): PoolOverride[] {
  const before = overrides.find(({ staffId }) => staffId === next.staffId)
  // Later keys win: `days: 5` from before and `points: 2` now give both, while a new `days` would
  // replace the 5.
  const merged = { ...before, ...next }
  const rest = overrides.filter((row) => row !== before)
  // One key means that only `staffId` is left, so there is nothing to override and the row is
  // dropped. Otherwise the merged row moves to the end of the list.
  return Object.keys(merged).length > 1 ? [...rest, merged] : rest
}
