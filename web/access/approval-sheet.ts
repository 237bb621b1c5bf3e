import { approvalActionText } from '../../shared/access/approval-words.ts'
import { permissionOf } from '../../shared/access/command-permissions.ts'
import { storeView } from '../../shared/access/decision.ts'
import { clone } from '../../shared/core/json.ts'
import type { PlainObject } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import type { PermissionId } from '../../shared/schemas/permissions.ts'
import { roleBase, runsShop } from '../../shared/schemas/role-rights.ts'
import type { Approval, ApprovalAction } from '../../shared/state/command.ts'
import type { Client } from '../client/client.ts'
import type { StaffGrant } from '../client/signed-in.ts'
import { type Failure, failure } from '../device/failure.ts'
import { formatNumber, t, tIf } from '../i18n.ts'
import { activeStaff } from '../ui/active-staff.ts'
import { html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { createPinLayer } from './pin-layer.ts'
import { opensWithDemoPin, type StaffGrants } from './staff-grants.ts'

/** A manager approves with their PIN, in a sheet above the operator's work, which then continues. */

/**
 * An action that exceeds the operator's limits. Three kinds are never part of a command: `availability` lets the till
 * sell a paused item, `colleague` lets a manager book the work of somebody who has left, and `stock` lets them record
 * goods that the stock doesn't know.
 */
export interface ApprovalNeed extends PlainObject {
  action: ApprovalAction | 'availability' | 'colleague' | 'stock'
}

interface ApprovalContext {
  /** Who made the command, perhaps earlier. By default, the operator. */
  author?: string
  warning?: string | undefined
  /** The type of the command. */
  type?: string
}

/** Asks a manager to approve with their PIN. Throws if nobody does. */
export type AskApproval = (needs: readonly ApprovalNeed[], context?: ApprovalContext) => Promise<Approval>

type ApprovalClient = Pick<Client, 'envelope' | 'state' | 'page' | 'actor' | 'roleId' | 'money' | 'toast' | 'errorText'>

interface ApprovalDeps extends Pick<StaffGrants, 'verifyStaffPin' | 'hasSealedGrant'> {
  page: Document
  online(): boolean
}

export function createApproval(client: ApprovalClient, deps: ApprovalDeps) {
  const { askPin, close } = createPinLayer(client, deps.page)

  /**
   * Members who may approve what `author` does in the active store, with the role that they have there. Managers can't
   * approve their own actions, but owners can.
   */
  function approvers(author = client.actor()): Staff[] {
    const { state, page } = client
    return activeStaff({ state: storeView(state, page.activeStore) }).filter(({ id, role }) => {
      const base = roleBase(state, role)
      return runsShop(base) && (base === 'owner' || id !== author)
    })
  }

  function describeNeed(need: ApprovalNeed): string {
    const { action, percent, limit, name } = need
    if (action === 'colleague' || action === 'stock') return t(`approval.action.${action}`, { name: String(name) })
    if (action === 'availability') return t('approval.action.availability')
    const formatted = { percent: formatNumber(percent as number), limit: formatNumber(limit as number) }
    return approvalActionText(t, (sum) => client.money(Math.abs(sum)), { ...need, action, ...formatted })
  }

  const buildApproval = (
    staffId: string,
    needs: readonly ApprovalNeed[],
    details: Partial<Approval> = {},
  ): Approval => ({
    staffId,
    ...details,
    actions: clone(needs) as Approval['actions'],
    offline: !deps.online(),
  })

  const toastApproved = (staffId: string) =>
    client.toast(t('approval.approved', { name: staffName(client.state, staffId) }))

  /**
   * Checks the manager's PIN. Errors about offline access are reworded, since it is the manager who has to sign in
   * online.
   */
  async function verifyManager(staffId: string, pin: string): Promise<StaffGrant | null> {
    const isDemo = opensWithDemoPin(client.envelope)
    if (staffId && !isDemo && !deps.online() && !deps.hasSealedGrant(staffId)) throw failure('approval.firstOnline')
    try {
      const grant = await deps.verifyStaffPin(staffId, pin)
      if (!isDemo && !grant?.grant) throw failure('approval.firstOnline')
      return grant
    } catch (error) {
      const { key } = error as Failure
      throw key === 'pin.firstOnline' || key === 'pin.renewOnline' ? failure('approval.firstOnline') : error
    }
  }

  /**
   * The need of a permission doesn't tell what is done with it, so its row also names the command. A permission that
   * only some commands of this type need, such as for a typed price, is named itself.
   */
  function permittedAction({ permissions = [] }: ApprovalNeed, type: string): string {
    const [permission] = permissions as PermissionId[]
    return tIf(permission === permissionOf(type) ? `syncStatus.type.${type}` : `permission.${permission}`) ?? ''
  }

  const needRow = (need: ApprovalNeed, type: string) =>
    listRow({
      leading: uiIcon('approvals'),
      title: describeNeed(need),
      ...(type && need.action === 'permission' && { subtitle: permittedAction(need, type) }),
    })

  const askManager = (
    needs: readonly ApprovalNeed[],
    staff: readonly Staff[],
    warning: string,
    type: string,
  ): Promise<Approval> =>
    askPin({
      title: t('approval.title'),
      reason: html`${listGroup(needs.map((need) => needRow(need, type)))}${warning && notice(warning, 'warn')}<p class="muted">${t('approval.help')}</p>${
        !deps.online() && notice(t('approval.offline'), 'off')
      }`,
      staff,
      submitLabel: t('approval.approve'),
      cancelError: () => failure('approval.cancelled', { code: 'APPROVAL_CANCELLED' }),
      async verify(staffId, pin) {
        const grant = await verifyManager(staffId, pin)
        return () => {
          toastApproved(staffId)
          return buildApproval(staffId, needs, grant ? { grant: grant.grant } : {})
        }
      },
    })

  /**
   * Asks for the approval that a command needs. Throws if nobody gives it. Owners approve their own commands without
   * being asked.
   */
  const requestApproval: AskApproval = async (needs, { author = client.actor(), warning = '', type = '' } = {}) => {
    if (author === client.actor() && roleBase(client.state, client.roleId()) === 'owner') {
      toastApproved(author)
      return buildApproval(author, needs, { self: true })
    }
    const staff = approvers(author)
    if (!staff.length) throw failure('approval.noApprover', { code: 'APPROVAL_INVALID' })
    return askManager(needs, staff, warning, type)
  }

  return { ask: requestApproval, approvers, describe: describeNeed, close, askPin }
}
