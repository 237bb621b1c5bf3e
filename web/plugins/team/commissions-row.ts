/*
 * Builds two links that send the `commissions-open` action, one as a row and one as a button, and
 * holds the check of who may see commissions, which also decides whether either link appears.
 */
import { isActive } from '../../../shared/core/validate.ts'
import { currentRules } from '../../../shared/plugins/team/commission-rules.ts'
import { runsShop } from '../../../shared/schemas/role-rights.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import type { Content } from '../../ui/html.ts'
import { glyph } from '../../ui/icons.ts'
import { ghost, listRow } from '../../ui/kit.ts'

/** Links to the commissions. Tills show none, since they have no commission data. */

type RowClient = Pick<Client, 'state' | 'role' | 'envelope'>

/**
 * Both must hold: a role that runs the shop, and a principal that isn't a device. Without an
 * envelope, the role alone decides.
 */
export const canSeeCommissions = ({ role, envelope }: Pick<Client, 'role' | 'envelope'>): boolean =>
  runsShop(role()) && envelope?.principal?.kind !== 'device'

/**
 * The subtitle counts active rules, so one that is switched off isn't included.
 */
export function commissionsRow(client: RowClient): Content {
  if (!canSeeCommissions(client)) return ''
  const count = currentRules(client.state).filter(isActive).length
  return listRow({
    title: t('plugin.team.commission.title'),
    subtitle: t('plugin.team.commission.sub', { count }),
    leading: glyph('task'),
    action: 'commissions-open',
  })
}

/** For managers, who don't have the settings with `commissionsRow`. */
export const commissionsButton = (client: RowClient): Content =>
  canSeeCommissions(client) && ghost(t('plugin.team.commission.title'), 'commissions-open', { small: true })
