import { shiftDay } from '../../../shared/core/business-day.ts'
import {
  MAX_POOL_DAYS,
  POOL_BASES,
  POOL_ROUNDINGS,
  type PoolOptions,
} from '../../../shared/plugins/team/pool-options.ts'
import type { ServicePool } from '../../../shared/plugins/team/rows.ts'
import { formatNumber, t } from '../../i18n.ts'
import { field, switchRow } from '../../ui/fields.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { ghost, segmented } from '../../ui/kit.ts'
import { phoneFold } from '../../ui/states.ts'
import { choices, shortPeriod } from './earned.ts'

/** Which days are shared, and how. */

export type Terms = Omit<PoolOptions, 'retentions' | 'equalShare'> & { retention: number }

/** The days since the last pool, up to yesterday, shared as then. */
export function usualTerms(last: ServicePool | undefined, today: string): Terms {
  const yesterday = shiftDay(today, -1)
  const from = last ? shiftDay(last.to, 1) : `${yesterday.slice(0, 8)}01`
  const [last31 = from] = [yesterday, shiftDay(from, MAX_POOL_DAYS - 1)].sort()
  const [, to = from] = [from, last31].sort()
  const { basis = 'hours', rounding = 1000, includeUnsettled = false } = last?.options ?? {}
  // Whoever counted double counts double again; hours that were typed were of those days.
  const participants = (last?.options.participants ?? []).flatMap(({ days: _days, hours: _hours, ...weights }) =>
    Object.keys(weights).length > 1 ? [weights] : [],
  )
  return {
    from,
    to,
    preset: 'restaurant',
    basis,
    rounding,
    includeUnsettled,
    retention: last?.retentions.find(({ key }) => key === 'retention')?.percent ?? 0,
    participants,
  }
}

/** The command and the report are asked for the same. */
export const inputOf = ({ retention, preset, ...terms }: Terms) => ({
  preset,
  ...terms,
  ...(preset === 'restaurant' && { retention }),
})

/** `editing` holds it open on a phone; `more` what is rarely changed, as somebody left it. */
export function termsForm(terms: Terms, { editing, more: unfolded }: { editing: boolean; more: boolean }): Markup {
  const { from, to, preset, basis, rounding, retention, includeUnsettled } = terms
  const bases = segmented({
    label: t('plugin.team.pool.basis'),
    action: 'pool-basis',
    value: basis,
    options: POOL_BASES.map((id) => ({ id, label: t(`plugin.team.pool.basis.${id}`) })),
  })
  const kept = `${t('plugin.team.pool.retention.retention')} ${formatNumber(retention)} % · `
  const about = `${preset === 'restaurant' ? kept : `${t('plugin.team.pool.preset.hotel')} · `}${t('plugin.team.pool.rounding')} ${formatNumber(rounding)}`
  const steps = POOL_ROUNDINGS.map((id) => ({ id, name: formatNumber(id) }))
  const ofPreset =
    preset === 'restaurant' &&
    field('retention', t('plugin.team.pool.retention'), retention, 'number', {
      min: 0,
      max: 10,
      step: 0.01,
      help: t('plugin.team.pool.retentionHelp'),
    })
  const more = html`<div class="form-grid">${field('preset', t('plugin.team.pool.preset'), preset, 'select', { options: choices(['restaurant', 'hotel'], (id) => t(`plugin.team.pool.preset.${id}`)) })}
    ${field('rounding', t('plugin.team.pool.rounding'), rounding, 'select', { options: steps })}${ofPreset}
    ${switchRow({ label: t('plugin.team.pool.includeUnsettled'), help: t('plugin.team.pool.includeUnsettledHelp'), name: 'includeUnsettled', checked: includeUnsettled })}</div>`
  return html`${phoneFold(html`${shortPeriod(terms)} · ${t(`plugin.team.pool.basis.${basis}`)}`, editing)}<div class="panel pool-terms"><div class="pool-period">${field('from', t('plugin.team.pool.from'), from, 'date')}${field('to', t('plugin.team.pool.to'), to, 'date')}${bases}${ghost(t('plugin.team.pool.preview'), 'pool-preview')}</div>
    <details class="fold" ${unfolded && html`open`}><summary>${about}${uiIcon('expand')}</summary>${more}</details></div>`
}

/** What the fields say now; how people were weighed by hand stays. */
export function readTerms(page: Document, terms: Terms): Terms {
  const value = (name: string) => page.querySelector<HTMLInputElement>(`.pool-terms [name="${name}"]`)?.value
  const unsettled = page.querySelector<HTMLInputElement>('.pool-terms [name="includeUnsettled"]')
  return {
    ...terms,
    from: value('from') ?? terms.from,
    to: value('to') ?? terms.to,
    preset: (value('preset') ?? terms.preset) as Terms['preset'],
    rounding: Number(value('rounding') ?? terms.rounding) as Terms['rounding'],
    retention: Number(value('retention') ?? terms.retention),
    includeUnsettled: unsettled?.checked ?? terms.includeUnsettled,
  }
}
