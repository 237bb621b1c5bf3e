/*
 * Lists the roles and edits one of them in a sheet. `edit` and `duplicate` choose the role,
 * `showEditor` draws its fields, and on submit `readRole` turns the form back into a role that
 * `saveEntity` stores. The roles are read from the client's state on each use, so the role that a
 * sheet was opened with can differ from the current one; `readRole` compares the two to merge the
 * switches. Field names tie drawing to reading: both sides build them from the same prefixes and
 * the same map.
 */
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import {
  APPROVABLE,
  BASE_PERMISSIONS,
  PERMISSION_GROUPS,
  PERMISSION_IDS,
  PERMISSIONS,
  type PermissionId,
  ROLE_BASES,
} from '../../shared/schemas/permissions.ts'
import { isSeededRole, roleApprovals, roleList, rolePermissions } from '../../shared/schemas/role-rights.ts'
import { ROLE_LIMIT_KEYS, type Role, type RoleLimits } from '../../shared/schemas/roles.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { failure } from '../device/failure.ts'
import { t, tIf } from '../i18n.ts'
import { deleteButton, saveEntity } from '../shell/entities.ts'
import { roleChoices, roleLabel } from '../shell/role-name.ts'
import { opensFromForm } from '../shell/unsaved-guard.ts'
import { field, fieldGroup, switchRow } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, joinFacts, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'

/** Edits roles. A new one starts as a copy of another, with the same template, which limits its permissions. */

const PERMISSION_PREFIX = 'permission-'
/**
 * Must not begin with the permission prefix: the change handler in `showEditor` selects switches
 * by that prefix, and approvals must not trigger it.
 */
const APPROVAL_PREFIX = 'approval-'
/**
 * The form field of each limit, used by `limitFields` to draw it and by `readLimits` to read it.
 */
const LIMIT_FIELDS = {
  discountPercent: 'limitDiscountPercent',
  compAmount: 'limitCompAmount',
  refundAmount: 'limitRefundAmount',
} as const
/**
 * Given to the input as its maximum and checked again on reading.
 */
const MAX_PERCENT = 100

type RolesClient = Pick<Client, 'state' | 'command' | 'roleId' | 'uid' | OpensSheets>

/** Null if no limit is set: saving it clears the previous limits. */
export function readLimits(values: Readonly<Record<string, string | boolean>>): RoleLimits | null {
  const limits: RoleLimits = {}
  for (const key of ROLE_LIMIT_KEYS) {
    // A field that is missing from the form counts as empty.
    const text = String(values[LIMIT_FIELDS[key]] ?? '').trim()
    // Must come before the conversion: `Number('')` is 0, which would set a limit of zero instead
    // of none. A typed 0 is kept as a limit.
    if (!text) continue
    const value = Number(text)
    const isPercent = key === 'discountPercent'
    // Tests the value before it is rounded, so 100.004 percent is refused although it would round
    // to 100. Text that is no number becomes NaN and is refused too.
    if (!Number.isFinite(value) || value < 0 || (isPercent && value > MAX_PERCENT))
      throw failure('roles.limits.invalid')
    // A percentage keeps two decimals, so 12.346 becomes 1234.6, then 1235, then 12.35. Amounts
    // become whole numbers.
    limits[key] = isPercent ? Math.round(value * 100) / 100 : Math.round(value)
  }
  return Object.keys(limits).length ? limits : null
}

export function createRolesUI(client: RolesClient) {
  const roles = () => roleList(client.state)
  const baseName = ({ base }: Role) => t(`roles.base.${base}`)

  function roleSubtitle(role: Role): string {
    const count = rolePermissions(role).length
    // Members without an `active` field count as active; only an explicit false leaves them out.
    const members = client.state.staff.filter((member) => member.active !== false && member.role === role.id).length
    return joinFacts([
      !isSeededRole(role.id) && baseName(role),
      t('roles.permissionCount', { count, total: PERMISSION_IDS.length }),
      t('roles.members', { count: members }),
      role.active === false && t('roles.inactive'),
    ])
  }

  const roleRow = (role: Role, subtitle: string, action: string): Markup =>
    listRow({ avatar: roleLabel(role), title: roleLabel(role), subtitle, action, id: role.id })

  function list(): Markup {
    const rows = roles().map((role) => roleRow(role, roleSubtitle(role), 'edit-role'))
    return html`${notice(t('roles.hint'))}${listGroup(rows)}`
  }

  function askSourceRole(): void {
    // Leaves out inactive roles and those with the owner's template. `duplicate` refuses the
    // latter too, but accepts an inactive role, which can be copied from its own editor.
    const rows = roles()
      .filter((role) => role.active !== false && role.base !== 'owner')
      .map((role) => roleRow(role, baseName(role), 'duplicate-role'))
    const body = html`<p>${t('roles.copyHint')}</p>${listGroup(rows)}`
    // There is nothing to submit: choosing a row runs `duplicate-role`, which opens the editor.
    client.showModal(t('roles.new'), body, null, { footer: false, name: 'role-copy' })
  }

  function permissionSwitches(role: Role, id: PermissionId): Markup {
    const label = t(`permission.${id}`)
    const isGranted = rolePermissions(role).includes(id)
    // The approval switch is drawn even if the permission is off, but hidden, so that
    // `syncApproval` can show it without a redraw. Permissions outside `APPROVABLE` get none.
    const approval =
      APPROVABLE.includes(id) &&
      html`<div class="role-approval" ${!isGranted && html`hidden`}>${switchRow({
        name: `${APPROVAL_PREFIX}${id}`,
        label: t('roles.requiresApproval'),
        checked: roleApprovals(role).includes(id),
        attrs: { 'aria-label': t('roles.requiresApprovalFor', { name: label }) },
      })}</div>`
    const switchOptions = {
      name: `${PERMISSION_PREFIX}${id}`,
      label,
      help: tIf(`permission.${id}.help`),
      checked: isGranted,
    }
    // The wrapper is how `syncApproval` gets from a permission to its approval, so both must stay
    // inside it.
    return html`<div class="role-permission">${switchRow(switchOptions)}${approval}</div>`
  }

  function permissionGroups(role: Role): Markup[] {
    // The template decides which switches are offered, whatever the role has been granted.
    const basePermissions: readonly PermissionId[] = BASE_PERMISSIONS[role.base]
    return PERMISSION_GROUPS.flatMap((group) => {
      const ids = PERMISSIONS.filter((row) => row.group === group && basePermissions.includes(row.id)).map(
        (row) => row.id,
      )
      const rows = ids.map((id) => permissionSwitches(role, id))
      // An empty array makes `flatMap` drop a group of which the template allows nothing, so no
      // bare heading appears.
      return ids.length ? fieldGroup(t(`roles.group.${group}`), rows) : []
    })
  }

  function limitFields({ limits = {} }: Role): Markup {
    const fields = ROLE_LIMIT_KEYS.map((key) => {
      // The step matches the rounding in `readLimits`: hundredths for the percentage, whole units
      // for amounts.
      const isPercent = key === 'discountPercent'
      return field(LIMIT_FIELDS[key], t(`roles.limits.${key}`), limits[key], 'number', {
        full: true,
        min: 0,
        ...(isPercent && { max: MAX_PERCENT }),
        step: isPercent ? 0.01 : 1,
        money: !isPercent,
        placeholder: t('roles.limits.none'),
        help: t(`roles.limits.${key}.help`),
      })
    })
    return fieldGroup(t('roles.limits.title'), fields, { help: t('roles.limits.help') })
  }

  function rightsFields(role: Role): Content {
    // The owner gets a notice instead of switches and limits. `readRole` must therefore not read
    // these from the owner's form.
    if (role.id === 'owner') return notice(t('roles.ownerAll'))
    const active = { name: 'active', label: t('common.active'), help: t('roles.activeHelp') }
    return [
      switchRow({ ...active, checked: role.active !== false }),
      html`<p class="muted">${t('roles.requiresApprovalHelp')}</p>`,
      permissionGroups(role),
      limitFields(role),
    ]
  }

  // Merges three versions of the switches: the role as opened, the form and the current role.
  // Name, active state and limits are taken from the form alone. Throws before anything is saved
  // if the name or a limit is invalid.
  function readRole(role: Role, form: HTMLFormElement): PlainObject & { id: string } {
    const values = formValues(form)
    const isOwner = role.id === 'owner'
    // Keep what another owner has changed since the sheet was opened.
    const currentRole = findById(roles(), role.id) ?? role
    const readSwitches = (prefix: string, getPermissions: (role: Role) => readonly PermissionId[]) =>
      PERMISSION_IDS.filter((id) => {
        // A permission without a switch, because the template doesn't allow it, reads as off.
        const isTicked = values[`${prefix}${id}`] === true
        // An untouched switch takes the current value, a changed one wins. If a permission was on
        // at opening and is still ticked, but was removed meanwhile, it stays removed. If it was
        // off at opening and is now ticked, it is added.
        return isTicked === getPermissions(role).includes(id) ? getPermissions(currentRole).includes(id) : isTicked
      })
    const name = String(values.name ?? '').trim()
    // Only a seeded role may be saved without a name. The editor then shows its default label as
    // the placeholder.
    if (!name && !isSeededRole(role.id)) throw failure('roles.nameRequired')
    const permissions = isOwner ? PERMISSION_IDS : readSwitches(PERMISSION_PREFIX, rolePermissions)
    // The opened role comes first, so that fields without an input, such as `id` and `base`,
    // survive. Approvals are filtered by the merged permissions, because a permission can also
    // have been removed elsewhere. The owner's role stays active, and its limits aren't touched.
    return {
      ...role,
      name,
      permissions,
      approvals: isOwner ? [] : readSwitches(APPROVAL_PREFIX, roleApprovals).filter((id) => permissions.includes(id)),
      active: isOwner || values.active === true,
      ...(!isOwner && { limits: readLimits(values) }),
    }
  }

  function showEditor(role: Role, isCopy: boolean): void {
    const isSeeded = isSeededRole(role.id)
    const placeholder = isSeeded ? roleLabel({ id: role.id, name: '' }) : t('roles.namePlaceholder')
    // A copy isn't stored yet, so it can be neither deleted nor copied again. Seeded roles can't
    // be deleted.
    const buttons = !isCopy && [
      role.id !== 'owner' && ghost(t('roles.duplicate'), 'duplicate-role', { id: role.id }),
      !isSeeded && deleteButton('roles', role.id),
    ]
    const body = [
      field('name', t('common.name'), role.name, 'text', { required: !isSeeded, full: true, placeholder }),
      listGroup(listRow({ title: t('roles.baseLabel'), subtitle: t('roles.baseHelp'), trailing: baseName(role) })),
      rightsFields(role),
      buttons && html`<div class="sheet-actions">${buttons}</div>`,
    ]
    const submit = async (form: HTMLFormElement) => {
      // A copy has no previous version, hence undefined. If reading or saving throws,
      // `finishSheet` isn't reached and no success is reported.
      await saveEntity(client, 'roles', isCopy ? undefined : role, readRole(role, form))
      finishSheet(client, t('roles.saved'))
    }
    const title = `${t(isCopy ? 'roles.new' : 'common.edit')} · ${t('roles.label')}`
    const change = [{ on: `[name^="${PERMISSION_PREFIX}"]`, run: syncApproval }]
    client.showModal(title, body, submit, { name: 'role-editor', change })
  }

  /** Without an id, asks which role a new one is copied from. */
  function edit(id?: string): void {
    // An unknown id finds no role and leads to the choice of a source as well.
    const role = findById(roles(), id)
    if (role) showEditor(role, false)
    else askSourceRole()
  }

  /** Opens the editor with an unsaved copy. The owner's role can't be copied. */
  function duplicate(id: string): void {
    const source = findById(roles(), id)
    if (!source || source.base === 'owner') return
    const name = t('roles.copyName', { name: roleLabel(source) })
    // The id is drawn once, on opening, so a second attempt to save after an error writes the same
    // role. `active` is set because the source may be inactive.
    showEditor({ ...source, id: client.uid(), name, active: true }, true)
  }

  /** A permission that is off can't require approval. */
  function syncApproval(permission: HTMLInputElement): void {
    const approval = permission.closest('.role-permission')?.querySelector<HTMLElement>('.role-approval')
    const checkbox = approval?.querySelector('input')
    // Permissions that can't require approval have no such switch.
    if (!approval || !checkbox) return
    approval.hidden = !permission.checked
    // Hiding alone would leave the tick in the form, and it would return when the permission is
    // switched on again.
    if (!permission.checked) checkbox.checked = false
  }

  return {
    list,
    edit,
    duplicate,
    // A function, so that each call sees the roles of the current state.
    options: () => roleChoices(client.state),
    bases: ROLE_BASES,
    actions: {
      'new-role': () => edit(),
      'edit-role': ({ dataset }) => edit(dataset.id),
      'duplicate-role': opensFromForm(client, duplicate),
    },
  } satisfies Screen & Record<string, unknown>
}
