import { approvalActionText } from '../../shared/access/approval-words.ts'
import { clone } from '../../shared/core/json.ts'
import type { PlainObject } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import { roleBase, runsShop, staffRole } from '../../shared/schemas/role-rights.ts'
import type { Approval, ApprovalAction } from '../../shared/state/command.ts'
import type { Client } from '../client/client.ts'
import type { StaffGrant } from '../client/signed-in.ts'
import { type Failure, failure } from '../device/failure.ts'
import { formatNumber, t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { createPinLayer } from './pin-layer.ts'
import { opensWithDemoPin, type StaffGrants } from './staff-grants.ts'

/** A manager on site types their PIN over whatever the operator was doing, which then goes on. */

/**
 * What passes the operator's ceilings. Two such needs never travel on a command: the till lets a paused item pass, and a manager
 * books the work of somebody who has left.
 */
export interface ApprovalNeed extends PlainObject {
  action: ApprovalAction | 'availability' | 'colleague'
}

type ApprovalClient = Pick<Client, 'envelope' | 'state' | 'page' | 'actor' | 'roleId' | 'money' | 'toast' | 'errorText'>

interface ApprovalDeps extends Pick<StaffGrants, 'verifyStaffPin' | 'hasSealedGrant'> {
  page: Document
  online(): boolean
}

export function createApproval(client: ApprovalClient, deps: ApprovalDeps) {
  const { askPin, close } = createPinLayer(client, deps.page)

  /** Who may approve in the shop at work: a manager never their own operation. */
  function approvers(author = client.actor()): Staff[] {
    const { state, page: memory } = client
    return state.staff.filter((member) => {
      const base = roleBase(state, staffRole(state, member, memory.activeStore))
      if (member.active === false || !runsShop(base)) return false
      return base === 'owner' || member.id !== author
    })
  }

  function describe(need: ApprovalNeed): string {
    const { action, percent, limit, name } = need
    if (action === 'colleague') return t('approval.action.colleague', { name: String(name) })
    if (action === 'availability') return t('approval.action.availability')
    const shown = { percent: formatNumber(percent as number), limit: formatNumber(limit as number) }
    return approvalActionText(t, (sum) => client.money(Math.abs(sum)), { ...need, action, ...shown })
  }

  const approval = (staffId: string, needs: readonly ApprovalNeed[], more: Partial<Approval> = {}): Approval => ({
    staffId,
    ...more,
    actions: clone(needs) as Approval['actions'],
    offline: !deps.online(),
  })

  const tellApproved = (staffId: string) =>
    client.toast(t('approval.approved', { name: staffName(client.state, staffId) }))

  /** Proves the manager; what only they can mend is said in their words. */
  async function prove(staffId: string, pin: string): Promise<StaffGrant | null> {
    const demo = opensWithDemoPin(client.envelope)
    if (staffId && !demo && !deps.online() && !deps.hasSealedGrant(staffId)) {
      throw failure('approval.firstOnline', { code: 'PIN_INPUT' })
    }
    try {
      const grant = await deps.verifyStaffPin(staffId, pin)
      if (!demo && !grant?.grant) throw failure('approval.firstOnline')
      return grant
    } catch (error) {
      const { key } = error as Failure
      throw key === 'pin.firstOnline' || key === 'pin.renewOnline' ? failure('approval.firstOnline') : error
    }
  }

  const open = (needs: readonly ApprovalNeed[], staff: readonly Staff[], word: string): Promise<Approval> =>
    askPin({
      title: t('approval.title'),
      why: html`${listGroup(needs.map((need) => listRow({ leading: uiIcon('approvals'), title: describe(need) })))}${word && notice(word, 'warn')}<p class="muted">${t('approval.help')}</p>${
        !deps.online() && notice(t('approval.offline'), 'off')
      }`,
      staff,
      submitLabel: t('approval.approve'),
      cancelled: () => failure('approval.cancelled', { code: 'APPROVAL_CANCELLED' }),
      async prove(staffId, pin) {
        const grant = await prove(staffId, pin)
        return () => {
          tellApproved(staffId)
          return approval(staffId, needs, grant ? { grant: grant.grant } : {})
        }
      },
    })

  /** Asks for the approval that a command needs; fails when nobody approves. `author` made the command, perhaps before. */
  async function ask(needs: readonly ApprovalNeed[], author = client.actor(), word = ''): Promise<Approval> {
    if (author === client.actor() && roleBase(client.state, client.roleId()) === 'owner') {
      tellApproved(author)
      return approval(author, needs, { self: true })
    }
    const staff = approvers(author)
    if (!staff.length) throw failure('approval.noApprover', { code: 'APPROVAL_INVALID' })
    return open(needs, staff, word)
  }

  return { ask, approvers, describe, close, askPin }
}
