/*
 * Builds the sign-in parts in the order in which they need each other, and returns one screen
 * object with their functions, form handlers and actions. Server access, session, PIN lockout,
 * staff grants and approvals share the same client and identity. Where two parts need each other,
 * the earlier one gets an arrow function that reads the later constant only when called, so none
 * of these may run while the parts are still being created.
 */
import { createConsoleLogin } from '../access/account-sign-in.ts'
import { createAppSignin } from '../access/app-signin.ts'
import { createApproval } from '../access/approval-sheet.ts'
import { createLoginUI } from '../access/login.ts'
import { createPinLockout } from '../access/pin-lockout.ts'
import { createServerAccess } from '../access/server-access.ts'
import { createSession, type Session, type SessionDeps } from '../access/session.ts'
import { createStaffGrants } from '../access/staff-grants.ts'
import { createSignOn, createStaffLogin } from '../access/staff-login.ts'
import { createTillSetup } from '../access/till-setup.ts'
import type { Screen } from '../client/screen.ts'
import { addressBanner } from '../device/address-banner.ts'
import { clockBanner } from '../device/clock.ts'
import type { Core } from './core.ts'

/** Wires everything about signing in: devices, members and approvals. */
export function createAccess(core: Core, loadShop: SessionDeps['loadShop']) {
  const { client, identity, platform, resetBasket, extensions } = core
  const watchers = () => extensions.at('session')
  const { page, bridge, online, preferences } = platform
  const access = createServerAccess(client, bridge)
  // `session` is created further down and itself takes `account`, which needs this function.
  // Passing `session.connect` directly would read the constant before it is set.
  const connect: Session['connect'] = (connection) => session.connect(connection)
  const account = createConsoleLogin(client, {
    connect,
    serverUrl: globalThis.location?.origin ?? '',
    forgotPasswordUrl: `${platform.apiUrl()}/console/forgot`,
    // Imported on demand, so the setup code loads only when somebody asks for it.
    loadTwoFactorSetup: () => import('../access/two-factor-setup.ts'),
  })
  const session = createSession(client, { watchers, access, identity, resetBasket, account, loadShop })

  const locks = globalThis.navigator?.locks
  const nowMs = () => Date.parse(client.now())
  const lockout = createPinLockout({ now: nowMs, storage: preferences, bridge, locks })
  // Reads `envelope` with a fallback, because `client.state` throws while no workspace is open and
  // the banner may be drawn then.
  extensions.add('banner', () =>
    clockBanner(platform.transport.clockError(), nowMs(), client.envelope?.state.sales ?? []),
  )
  // Added to two places, so that a locked till shows it as well as an open page.
  const unknownAddressBanner = () => addressBanner(platform.transport.unknownAddress())
  extensions.add('banner', unknownAddressBanner)
  extensions.add('lock', unknownAddressBanner)
  const grants = createStaffGrants(client, {
    watchers,
    lockout,
    identity,
    online,
    now: nowMs,
    clockError: platform.transport.clockError,
    // The approval sheet is built from these grants, so it can't exist yet at this point.
    cancelApproval: () => approval.close(),
  })
  const staffLogin = createStaffLogin(client, grants)
  const appSignin = createAppSignin(client, { page, bridge, access, connect, preferences })
  // Does something only on the console host; elsewhere the call has no effect.
  const leaveOffice = () => {
    if (platform.host === 'console') page.defaultView?.location.assign('/')
  }
  const login = createLoginUI(client, {
    lockLinks: () => extensions.at('lock').map((draw) => draw()),
    page,
    bridge,
    access,
    connect,
    identity,
    account,
    appSignin,
    leaveOffice,
  })
  // Goes by `networkDown`, which is false in the demo, so approvals there count as online even if
  // the platform is offline.
  const approval = createApproval(client, { ...grants, page, online: () => !client.networkDown() })
  const cancelApproval = () => approval.close()
  const setup = createTillSetup(client, { watchers, access, identity, cancelApproval, leaveOffice })

  return {
    ...grants,
    ...login,
    signOn: createSignOn(client, grants, approval),
    askApproval: approval.ask,
    closeAll() {
      approval.close()
      client.closeModal()
    },
    isSessionEnded: account.blocked,
    noteSessionEnd: account.noteFailure,
    forms: {
      'login-form': session.login,
      'account-login-form': account.signIn,
      'staff-login-form': staffLogin.staffLogin,
    },
    parts: [session, account, appSignin, setup, { actions: { 'switch-staff': staffLogin.switchStaff } }],
  } satisfies Screen & Record<string, unknown>
}
