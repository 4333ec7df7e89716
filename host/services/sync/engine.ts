import type { Id } from '@/common/id'
import type { Connection } from '@/host/db/connection'
import type { AgreedFields } from './agreedFields'
import type { SyncConfig } from './config'
import type { PushedType } from './dataTypes'
import type { Journal } from './journal'

/** What the steps of one till's sync share. */
export interface Engine {
  /** Closed after a restore, and at shutdown. */
  readonly db: Connection
  readonly config: SyncConfig
  readonly journal: Journal
  readonly agreed: AgreedFields
  readonly pushInFlight: boolean
  /** How many pushes running have left in doubt what failed. */
  unexplainedPushes: number
  /** The rows of each type that the last push left waiting. */
  readonly refused: Map<PushedType, Id[]>
  /** Before this push, nobody could say whom of them the other till has registered too. */
  readonly newMembersWait: boolean
}
