/*
 * Types for what the server reports about import jobs and settings, used by the upload dialogs and
 * the review.
 */
import type { MenuDraft } from '../../shared/setup/menu-document.ts'
import type { PageLimits } from './menu-pages.ts'

/** A menu import, as the shop server reports it. */

export const JOB_STATUSES = ['queued', 'running', 'done', 'failed', 'applied'] as const
type Status = (typeof JOB_STATUSES)[number]

interface MenuSource {
  id: string
  mime: string
  /**
   * Counted from 0 across the whole job: a source with startPage 3 and pageCount 4 covers pages 3
   * to 6.
   */
  startPage: number
  pageCount: number
}

export interface MenuJob {
  id: string
  status: Status
  createdAt: string
  pageCount?: number
  pages?: readonly string[]
  sources?: readonly MenuSource[]
  error?: string
  draft?: MenuDraft
}

export interface ImportSettings extends PageLimits {
  configured: boolean
  costPerPage?: number
  monthlyQuota: number
  remaining: number
  jobs?: readonly MenuJob[]
}
