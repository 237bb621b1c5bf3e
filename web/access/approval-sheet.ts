import { APPROVER_BASES } from '../../shared/access/approvals.ts'
import { roleBase, staffRole } from '../../shared/access/roles.ts'
import { clone } from '../../shared/core/json.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import type { Approval, ApprovalAction } from '../../shared/state/command.ts'
import type { Client, StaffGrant } from '../app/client.ts'
import { type Failure, failure } from '../device/failure.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'
import { coverAll } from '../shell/covered.ts'
import { clearRefusal, showInForm } from '../shell/form-check.ts'
import { roleName } from '../shell/role-name.ts'
import { formValues } from '../ui/forms.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { pinPadHtml, retryPin } from './pin-pad.ts'
import { opensWithDemoPin, type StaffGrants } from './staff-grants.ts'

/** A manager on site types their PIN over whatever the operator was doing, which then goes on. */

/**
 * What passes the operator's ceilings. A paused item is passed over at the till, and what somebody did who has left is
 * booked by the manager: neither travels on a command.
 */
export interface ApprovalNeed extends PlainObject {
  action: ApprovalAction | 'availability' | 'colleague'
}

type ApprovalClient = Pick<Client, 'envelope' | 'state' | 'page' | 'actor' | 'roleId' | 'money' | 'toast' | 'errorText'>

export interface ApprovalDeps extends Pick<StaffGrants, 'verifyStaffPin' | 'hasSealedGrant'> {
  page: Document
  online(): boolean
}

const LAYER = 'approval-root'
const AMOUNTS: readonly string[] = ['comp', 'void', 'cash.difference']

/** The page under the sheet hears nothing of what happens here, but for the pad's own keys. */
function listen(layer: HTMLElement, submit: () => void, cancel: () => void): void {
  layer.addEventListener('submit', (event) => {
    event.preventDefault()
    event.stopPropagation()
    submit()
  })
  layer.addEventListener('keydown', (event) => {
    event.stopPropagation()
    if (event.key === 'Escape') cancel()
  })
  layer.addEventListener('click', (event) => {
    const target = event.target as Element
    if (!target.matches('.modal-backdrop') && !target.closest('[data-approval-close]')) return
    event.stopPropagation()
    cancel()
  })
}

export function createApproval(client: ApprovalClient, deps: ApprovalDeps) {
  const { page } = deps

  /** Who may approve in the shop at work: a manager never their own operation. */
  function approvers(author = client.actor()): Staff[] {
    const { state, page: memory } = client
    return state.staff.filter((member) => {
      const base = roleBase(state, staffRole(state, member, memory.activeStore))
      if (member.active === false || !base || !APPROVER_BASES.includes(base)) return false
      return base === 'owner' || member.id !== author
    })
  }

  function describe({ action, amount, percent, limit, name }: ApprovalNeed): string {
    if (action === 'colleague') return t('approval.action.colleague', { name: String(name) })
    // The cashier looks on, and in a blind close must not learn what the drawer should hold.
    if (action === 'cash.difference') {
      if (amount === undefined) return t('approval.unknownDifference')
      if (client.state.settings.showExpectedAtClose !== true) return t('approval.blindDifference')
    }
    const key = `approval.action.${action}` as TextKey
    if (AMOUNTS.includes(action)) return t(key, { amount: client.money(Math.abs(Number(amount ?? 0))) })
    return t(key, { percent: formatNumber(percent as number), limit: formatNumber(limit as number) })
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

  function sheet(needs: readonly ApprovalNeed[], staff: readonly Staff[]): Markup {
    const rows = needs.map((need) => listRow({ leading: uiIcon('approvals'), title: describe(need) }))
    const refused = html`<p class="modal-error" role="alert" hidden></p>`
    const pad = pinPadHtml({
      staff,
      selected: staff.length === 1 ? staff[0]?.id : undefined,
      submitLabel: t('approval.approve'),
      roleName: (role) => roleName(client.state, role),
      between: refused,
    })
    return html`<div class="modal-backdrop is-sheet">
      <section class="modal is-sheet approval-sheet" role="dialog" aria-modal="true" aria-label="${t('approval.title')}">
        <span class="sheet-handle" aria-hidden="true"></span>
        <div class="modal-head"><button type="button" class="icon-button" data-approval-close aria-label="${t('common.cancel')}">${uiIcon('close')}</button><h2>${t('approval.title')}</h2></div>
        <form novalidate><div class="modal-body">${listGroup(rows)}<p class="muted">${t('approval.help')}</p>${
          !deps.online() && notice(t('approval.offline'), 'off')
        }${pad}</div></form>
      </section>
    </div>`
  }

  let cancelOpen: (() => void) | null = null

  /** Whoever waits for the open sheet is told, else their command would wait for ever. */
  const close = (): void => cancelOpen?.()

  function open(needs: readonly ApprovalNeed[], staff: readonly Staff[]): Promise<Approval> {
    close()
    const before = page.activeElement as HTMLElement | null
    const layer = page.createElement('div')
    layer.id = LAYER
    fill(layer, sheet(needs, staff))
    page.body.append(layer)
    const uncover = coverAll(layer)
    const form = layer.querySelector('form') as HTMLFormElement
    const confirm = layer.querySelector('[data-pin-confirm]') as HTMLButtonElement
    form.querySelector<HTMLElement>('[data-pin-input]')?.focus({ preventScroll: true })

    return new Promise((resolve, reject) => {
      const end = () => {
        cancelOpen = null
        layer.remove()
        uncover()
        before?.focus?.({ preventScroll: true })
      }
      const cancel = () => {
        end()
        reject(failure('approval.cancelled', { code: 'APPROVAL_CANCELLED' }))
      }

      async function submit(): Promise<void> {
        if (confirm.disabled) return
        const { staffId, pin } = formValues(form)
        clearRefusal(form)
        confirm.disabled = true
        try {
          const grant = await prove(String(staffId ?? ''), String(pin ?? ''))
          // Closed while the PIN was checked: the command was refused already.
          if (!layer.isConnected) return
          end()
          tellApproved(String(staffId))
          resolve(approval(String(staffId), needs, grant ? { grant: grant.grant } : {}))
        } catch (error) {
          confirm.disabled = false
          retryPin(form, error)
          showInForm(form, client.errorText(error))
        }
      }

      cancelOpen = cancel
      listen(layer, submit, cancel)
    })
  }

  /** What a command carries so that it passes; it fails when nobody approves. Somebody else may have made it before. */
  async function ask(needs: readonly ApprovalNeed[], author = client.actor()): Promise<Approval> {
    const own = author === client.actor()
    // The business's own key is nobody on the team, and an approval names a person: then one of them types their PIN.
    if (own && findById(client.state.staff, author) && roleBase(client.state, client.roleId()) === 'owner') {
      tellApproved(author)
      return approval(author, needs, { self: true })
    }
    const staff = approvers(author)
    if (!staff.length) throw failure('approval.noApprover', { code: 'APPROVAL_INVALID' })
    return open(needs, staff)
  }

  return { ask, approvers, describe, close }
}
