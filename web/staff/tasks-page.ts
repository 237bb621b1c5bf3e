/*
 * Lists the tasks and opens the sheets in which one is created, edited or completed. Buttons carry
 * the name of an action and, for a stored task, its id; the screen returned at the end maps these
 * names to functions, which look the task up in client.state when they run. A sheet reads its form
 * on submit, sends one command, waits for it and then calls finish(). Whether a task counts as
 * done decides its place in the list, its tag and its buttons.
 */
import { finishSheet } from '../client/finish-sheet.ts'
import '../ui/styles/staff.css'
import { localDay } from '../../shared/core/time.ts'
import { findById } from '../../shared/core/validate.ts'
import { editedMembers } from '../../shared/schemas/changes.ts'
import { isDeliveryOver, storeTeam } from '../../shared/staff/open-work.ts'
import type { Task } from '../../shared/staff/rows.ts'
import { assigneeOf } from '../../shared/staff/staff-documents.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { DAY_MONTH, formatDate, t } from '../i18n.ts'
import { listEnd } from '../shell/list-end.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { type Content, factLine, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { type Buttons, ghost, iconButton, listGroup, primary, segmented } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { empty, tag } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { taskTitle } from './words.ts'

/** The tasks of the whole team. */

const PHOTO_PATTERN = /^(media:[0-9a-f]{64}|data:image\/(jpeg|png|webp);base64,[A-Za-z0-9+/]+={0,2})$/
const TEAM_TAB = 'staff'

type TasksClient = Pick<
  Client,
  'state' | 'page' | 'command' | 'mediaSrc' | 'actor' | 'role' | 'can' | 'uid' | 'now' | OpensSheets
>

interface TasksDeps {
  /**
   * Gets 'photo', which is both the name of the hidden input in photoField() and the value of its
   * data-photo-preview, so the three must stay the same.
   */
  pickPhoto(name: string): Promise<void>
  /** The team page, which owners see as a second tab. */
  team: { action?(): Buttons; body(): Content }
}

export function createTasksPage(client: TasksClient, { pickPhoto, team }: TasksDeps) {
  // One of the three signs is enough. The last one needs the whole state, so a task can count as
  // done though its own fields still say it is open.
  const isDone = (task: Task) =>
    task.status === 'completed' || Boolean(task.completedAt) || isDeliveryOver(client.state, task)

  /** The field may contain any text: only real images are shown. */
  const taskPhoto = (photo: string | null | undefined) =>
    photo &&
    PHOTO_PATTERN.test(photo) &&
    html`<img class="task-photo" src="${client.mediaSrc(photo)}" alt="${t('common.proof')}">`

  function taskRow(task: Task): Markup {
    const { id, description } = task
    // The `||` also passes over an empty dueDate, so dueAt is used then.
    const dueDate = task.dueDate || task.dueAt
    const assignee = assigneeOf(task)
    const assigneeName = assignee ? staffName(client.state, assignee) : undefined
    const title = taskTitle(task)
    const isFinished = isDone(task)
    const completeButton = isFinished
      ? html`<span class="list-leading">${uiIcon('check')}</span>`
      : iconButton('task', `${t('tasks.complete')} · ${title}`, 'complete-task', { id })
    // Missing facts are dropped before joining: a task with only a description gets just that,
    // without a stray separator.
    const facts = [assigneeName, dueDate && formatDate(dueDate, DAY_MONTH), description].filter(Boolean).join(' · ')
    const editButton =
      client.can('task.manage') &&
      !isFinished &&
      iconButton('edit', `${t('common.edit')} · ${title}`, 'edit-task', { id })
    return html`<div class="list-row task-row">${completeButton}<span class="list-text"><span class="list-title">${factLine(title)}</span><span class="list-subtitle">${factLine(facts)}</span></span>${taskPhoto(task.photo)}<span class="list-trailing">${tag(t(isFinished ? 'tasks.done' : 'tasks.todo'), isFinished ? undefined : 'orange')}</span>${editButton}</div>`
  }

  function renderTasks(): Markup {
    // Other roles get the list without tabs, whatever client.page.tab says.
    if (client.role() !== 'owner') return html`<main class="main">${taskList()}</main>`
    // Any tab other than the team's, or none, falls back to the tasks, so that one option is
    // selected.
    const value = client.page.tab === TEAM_TAB ? TEAM_TAB : 'tasks'
    const options = [
      { id: 'tasks', label: t('tab.tasks') },
      { id: TEAM_TAB, label: t('schema.team') },
    ]
    const choice = segmented({ label: t('nav.tasks'), action: 'tab', value, options })
    const content = value === TEAM_TAB ? [pageHeading('', '', team.action?.()), team.body()] : taskList()
    return html`<main class="main">${choice}${content}</main>`
  }

  function taskList(): Content {
    // Copied first, since reverse() works in place and would turn the shared state around at each
    // drawing.
    const tasks = [...client.state.tasks].reverse()
    const addButton = client.can('task.manage') && primary(t('tasks.new'), 'new-task')
    // Both filters keep the reversed order. Stored as A done, B open, C done, D open, the tasks
    // are shown as D, B, C, A.
    const rows = [...tasks.filter((task) => !isDone(task)), ...tasks.filter(isDone)].map(taskRow)
    const list = rows.length
      ? listGroup(rows)
      : html`<div class="panel">${empty(t('tasks.empty'), t('tasks.emptyHint'), { icon: 'task' })}</div>`
    return [pageHeading('', '', addButton), list, listEnd(client.state, 'tasks')]
  }

  // The hidden input carries the photo through the form: the save handlers read it by the name
  // "photo", so a photo that nobody replaced is sent with its old value.
  const photoField = (photo: Content): Markup =>
    html`<div class="field full photo-field"><input type="hidden" name="photo" value="${photo}">${ghost(t('common.addPhoto'), 'task-photo', { icon: 'camera' })}<img class="task-photo" data-photo-preview="photo" alt="${t('common.proof')}" hidden></div>`

  // Called after the awaited command, so a command that fails never leads to the message of
  // success.
  async function finish(text: 'task.saved' | 'task.completed'): Promise<void> {
    finishSheet(client, t(text))
  }

  /** Opens the sheet of a task, or of a new one. */
  function editTask(id?: string): void {
    const task = findById(client.state.tasks, id)
    // A stored task offers the team of its own shop, even while another shop is active. A new one
    // belongs to the active shop and starts with the current user as assignee.
    const team = storeTeam(client.state, task ? task.storeId : client.page.activeStore)
    const assignee = task ? assigneeOf(task) : client.actor()
    // A member who works elsewhere now keeps the task. One who was switched off is shown too: the shop refuses them, so
    // that somebody else is chosen on purpose.
    const formerMember = task && !findById(team, assignee) && findById(client.state.staff, assignee)
    // The empty id stands for the whole team, and save() turns it into null. The former member is
    // added only when the team lacks them, so nobody is listed twice.
    const options = [{ id: '', name: t('staff.wholeTeam') }, ...team, ...(formerMember ? [formerMember] : [])]
    // The title field holds the stored text and not that of taskTitle(), whose translation could
    // otherwise be saved in its place. The date is dueDate, else the local day of dueAt, else
    // today.
    const body = html`${[
      field('title', t('task.title'), task && (task.title || task.name || ''), 'text', {
        required: true,
        full: true,
        attrs: { maxlength: 200 },
      }),
      field('assigneeId', t('task.assignee'), assignee, 'select', { options }),
      field('dueDate', t('task.due'), task?.dueDate || localDay(Date.parse(task?.dueAt || client.now())), 'date'),
      field('description', t('common.description'), task?.description ?? '', 'textarea', { full: true }),
      photoField(task?.photo),
    ]}`
    async function save(form: HTMLFormElement): Promise<void> {
      const assigneeId = formText(form, 'assigneeId') || null
      const [dueDate, photo] = [formText(form, 'dueDate'), formText(form, 'photo')]
      // A stored task keeps its id, and a new one gets a fresh id on submit. editedMembers()
      // compares the form with the task as it was when the sheet opened.
      await client.command('task.save', {
        id: task?.id ?? client.uid(),
        ...editedMembers(task, {
          title: formText(form, 'title'),
          description: formText(form, 'description'),
          // Both members, or the stored one would keep the task assigned.
          assigneeId,
          assignedTo: assigneeId,
          dueDate,
          photo,
        }),
        // A stored task keeps its shop, which managers of other shops may not name.
        ...(!task && { storeId: client.page.activeStore }),
      })
      await finish('task.saved')
    }
    client.showModal(t(task ? 'task.detailTitle' : 'task.newTitle'), body, save)
  }

  /** Opens the sheet that completes a task. */
  function completeTask(id: string): void {
    const task = findById(client.state.tasks, id)
    // The task may have left the state since its row was drawn. A button without an id, passed on
    // as '', is meant to end here too.
    if (!task) throw new Error(t('error.UNKNOWN_TASK'))
    const body = html`<p class="full"><b>${taskTitle(task)}</b></p>${field('note', t('task.completionNote'), '', 'textarea', { full: true })}${photoField(task.photo)}`
    async function complete(form: HTMLFormElement): Promise<void> {
      // The photo comes from the hidden input, so one that the task had already is sent along with
      // the note.
      await client.command('task.complete', { id, note: formText(form, 'note'), photo: formText(form, 'photo') })
      await finish('task.completed')
    }
    client.showModal(t('task.completeTitle'), body, complete, { submit: t('task.completeSubmit') })
  }

  // The keys must match the action names given to the buttons above. 'new-task' is wrapped in a
  // function because editTask() would otherwise take the clicked button for an id.
  return {
    pages: { tasks: renderTasks },
    actions: {
      'new-task': () => editTask(),
      'edit-task': ({ dataset }) => editTask(dataset.id),
      'complete-task': ({ dataset }) => completeTask(dataset.id ?? ''),
      'task-photo': () => pickPhoto('photo'),
    },
  } satisfies Screen
}
