/** What a manager asks of the staff. A count or delivery announced to a shop brings a task of its own. */
export interface Task {
  id: string
  type?: 'inventory' | 'recount' | 'delivery'
  storeId?: string | null
  title?: string
  /** What older tasks call their title. */
  name?: string
  description?: string | null
  /** The count session or expected delivery that ends it. */
  refId?: string
  assigneeId?: string | null
  /** The same member: older tasks have this one alone. */
  assignedTo?: string | null
  dueAt?: string | null
  dueDate?: string | null
  photo?: string | null
  note?: string | null
  /** `done` stands on older tasks only. */
  status?: 'pending' | 'in_progress' | 'completed' | 'cancelled' | 'done'
  createdAt?: string
  updatedAt?: string
  completedAt?: string | null
  completedBy?: string | null
  completionNote?: string
}
