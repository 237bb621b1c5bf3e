/*
 * Turns a PIN typed on this device into a signed-in operator, by two routes. Sign-on offers only
 * the current operator and puts the fresh grant on the page. The lock screen and the switch sheet
 * share one set of fields and `authenticateForm`, which leaves the PIN check and the change of
 * operator to `authenticateStaff`. They differ in what follows: the sheet is finished, while the
 * lock screen opens the home view and renders.
 */
import { roleBase } from '../../shared/schemas/role-rights.ts'
import { DEMO_PIN } from '../../shared/setup/demo.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { openPage } from '../client/on-screen.ts'
import { signInAs } from '../client/signed-in.ts'
import { failure } from '../device/failure.ts'
import { t } from '../i18n.ts'
import { roleName } from '../shell/role-name.ts'
import { activeStaff } from '../ui/active-staff.ts'
import { formValues, isFormOpen } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { isOwnersDevice } from './lent-device.ts'
import type { PinLayer } from './pin-layer.ts'
import { pinPadHtml, resetPinEntry } from './pin-pad.ts'
import { opensWithDemoPin, type StaffGrants } from './staff-grants.ts'

/** Asks for the operator's PIN after their access has expired. Their work then continues. */
export const createSignOn =
  (
    client: Pick<Client, 'state' | 'page' | 'actor'>,
    { verifyStaffPin }: Pick<StaffGrants, 'verifyStaffPin'>,
    { askPin }: Pick<PinLayer, 'askPin'>,
  ) =>
  (): Promise<void> =>
    askPin({
      title: t('syncStatus.resign'),
      reason: html`<p class="muted">${t('app.grantExpired')}</p>`,
      staff: client.state.staff.filter(({ id }) => id === client.actor()),
      submitLabel: t('pin.ok'),
      cancelError: () => failure('app.grantExpired'),
      async verify(staffId, pin) {
        const grant = await verifyStaffPin(staffId, pin)
        // `verifyStaffPin` leaves the operator unchanged, so the sign-in is handed back as a
        // function for `askPin` to run. In the demo the grant is null.
        return () => signInAs(client.page, staffId, grant)
      },
    })

/** Signs members in with their PIN, on the lock screen or to replace the operator. */

type LoginClient = Pick<Client, 'envelope' | 'state' | 'page' | 'homeView' | OpensSheets>

export function createStaffLogin(client: LoginClient, { authenticateStaff }: Pick<StaffGrants, 'authenticateStaff'>) {
  /** Tells owners who lend their own device how to get back in. */
  function lendingNotice(): Markup | false {
    const { envelope, state } = client
    if (!isOwnersDevice(envelope) || envelope?.shared || envelope?.trainingOf) return false
    // One owner with a PIN hash is enough for the plain notice, because `verifyOwnerPin` can let
    // that owner back in offline without a grant. If no owner has a hash, that route is closed,
    // hence the warning.
    const hasPin = activeStaff(client).some(({ role, pinHash }) => pinHash && roleBase(state, role) === 'owner')
    return hasPin ? notice(t('lock.lend')) : notice(t('lock.lendNoPin'), 'warn')
  }

  function staffLoginFields(): Markup {
    const pad = pinPadHtml({
      staff: activeStaff(client),
      submitLabel: t('lock.open'),
      roleName: (role) => roleName(client.state, role),
    })
    return html`${lendingNotice()}${pad}${opensWithDemoPin(client.envelope) && notice(t('pin.demoCode', { pin: DEMO_PIN }))}`
  }

  async function authenticateForm(form: HTMLFormElement): Promise<boolean> {
    const { staffId, pin } = formValues(form)
    try {
      // `authenticateStaff` calls this check after verifying the PIN and again after storing the
      // operator, so a form closed meanwhile gives false, not a sign-in.
      return await authenticateStaff(String(staffId ?? ''), String(pin ?? ''), () => isFormOpen(form))
    } catch (error) {
      resetPinEntry(form, error)
      throw error
    }
  }

  /** Opens the sheet in which another member takes over. */
  function switchStaff(): void {
    const submit = async (form: HTMLFormElement) => {
      // False means that the form was closed while waiting, so there is no sheet left to finish. A
      // wrong PIN throws instead.
      if (!(await authenticateForm(form))) return
      finishSheet(client, t('lock.connected'))
    }
    const options = { kind: 'sheet', footer: false, name: 'switch-staff', autofocus: '[data-pin-input]' } as const
    client.showModal(t('lock.switchTitle'), staffLoginFields(), submit, options)
  }

  /** Handles the lock screen's form, which isn't redrawn while it is busy. */
  async function staffLogin(form: HTMLFormElement): Promise<void> {
    form.dataset.busy = '1'
    try {
      if (!(await authenticateForm(form))) return
    } catch (error) {
      form.querySelector<HTMLElement>('[data-pin-input]')?.focus({ preventScroll: true })
      throw error
    } finally {
      // Runs on success, early return and error alike; a mark left behind would keep the form from
      // being redrawn. It is gone before the render below.
      delete form.dataset.busy
    }
    openPage(client.page, client.homeView())
    client.render()
  }

  return { switchStaff, staffLogin }
}
