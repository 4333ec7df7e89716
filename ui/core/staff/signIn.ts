/*
 * Signs employees in and out and decides whether a password counts. Wrong passwords are counted in
 * the employee's row, and the fifth locks the account for a while; `login` and
 * `verifyOwnerPassword` share these counters through `countFailure` and `settleAccount`. Who is
 * signed in lives in the store of `useSignedIn`, which `login`, `checkLogin` and `logout` set.
 * Refusals come back as results with a message to show, and failed attempts are also logged.
 */
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { formatLocalDateTime, localNow } from '@/common/time'
import type { Reply } from '@/host/bridge/reply'
import { dbGet, dbQuery, dbRun, dbTransaction } from '@/ui/core/database'
import { passThroughSql } from '@/ui/lib/sql'
import { hashPassword, verifyPassword } from '@/ui/lib/staff/password'
import { OWNER, type StoredPermissions } from '@/ui/lib/staff/permissions'
import { addLog, logLogin, logLogout } from './operationLog'
import { useSignedIn, type SignedInUser } from './signedIn'

const failureLimit = 5
const lockMinutes = 10

/**
 * A row as `SELECT *` returns it. `checkLogin` reads only some columns, so the password and the
 * counters are absent there despite the type.
 */
interface Account {
  id: Id
  username: string
  password: string
  name: string
  role: string
  permissions: string | null
  /**
   * Only 1 lets somebody sign in.
   */
  status: number
  must_change_password: number
  failed_attempts: number | null
  locked_until: string | null
}

interface SignInResult {
  success: boolean
  message: string
  mustChangePassword?: boolean
}

const refused = (message: string): SignInResult => ({ success: false, message })

const logFailure = (reason: string, action = '登录失败') =>
  addLog({ module: '登录认证', action, content: reason })

/**
 * Writes the sign-in counters without queueing a clean or parked row for the cloud: pushed back
 * later, the old row could bring back an account that was disabled at another till, or deleted.
 */
const writeCounters = (id: Id, failedAttempts: number, lockedUntil: string | null) =>
  dbTransaction([
    {
      // The mark of a parked row has to change, or this counts as an edit.
      sql: `UPDATE employees SET failed_attempts = ?, locked_until = ?,
              local_modified = IIF(local_modified = -2, -3, ${passThroughSql})
            WHERE id = ?`,
      params: [failedAttempts, lockedUntil, id],
    },
    {
      sql: 'UPDATE employees SET local_modified = -2 WHERE id = ? AND local_modified = -3',
      params: [id],
    },
  ])

/**
 * Copies just these five fields, so the password hash stays out of the store. Empty permissions
 * and a stored JSON null both become {}; malformed JSON throws, which the callers turn into a
 * failed sign-in.
 */
const userOf = (account: Pick<Account, 'id' | 'username' | 'name' | 'role' | 'permissions'>) => {
  const { id, username, name, role, permissions } = account
  const stored = JSON.parse(permissions || '{}') as StoredPermissions | null
  return { id, username, name, role, permissions: stored ?? {} } satisfies SignedInUser
}

/**
 * Rounds up and names at least 1: with 30 seconds left it says 1 minute. A time that can't be
 * parsed counts as a full lock.
 */
function minutesUntil(time: string): number {
  const minutes = Math.ceil((new Date(time).getTime() - Date.now()) / 60_000)
  return Number.isNaN(minutes) ? lockMinutes : Math.max(minutes, 1)
}

/**
 * Local time as text, such as '2026-03-01 12:10:00', which sorts in the order of time. `isLocked`
 * relies on that when it compares strings.
 */
const lockEnd = () => formatLocalDateTime(new Date(Date.now() + lockMinutes * 60_000))

/** A later end than that of a new lock was reckoned while the clock was wrong. */
const isLocked = ({ locked_until: until }: Account) =>
  !!until && until > localNow() && until <= lockEnd()

/**
 * Called only for accounts that `isLocked` has found locked, so `locked_until` is set. An attempt
 * during the lock neither counts nor prolongs it.
 */
async function refuseLocked(account: Account, action = '登录失败'): Promise<SignInResult> {
  const { username, locked_until: until } = account
  await logFailure(`${action}：账号 ${username} 处于锁定期（至 ${until}）`, action)
  return refused(`账号已锁定，请 ${minutesUntil(until!)} 分钟后再试`)
}

/**
 * `account` has to be freshly read, as the new count is reckoned from its value: 3 stored failures
 * become 4 and leave 1 try, and 4 become 5 and lock.
 */
async function countFailure(account: Account, action = '登录失败'): Promise<SignInResult> {
  const { id, username } = account
  const count = (account.failed_attempts ?? 0) + 1
  if (count >= failureLimit) {
    // The count returns to 0 together with the lock, so that five new tries are open once it ends.
    await writeCounters(id, 0, lockEnd())
    await logFailure(
      `账号 ${username} 连续 ${failureLimit} 次登录失败，锁定 ${lockMinutes} 分钟`,
      '账号锁定',
    )
    return refused(`连续失败 ${failureLimit} 次，账号已锁定 ${lockMinutes} 分钟`)
  }
  // An end that has passed or doesn't count is written back unchanged; the next success clears it.
  await writeCounters(id, count, account.locked_until)
  await logFailure(`${action}：账号 ${username} 密码错误（第 ${count} 次）`, action)
  return refused(`用户名或密码错误（还可尝试 ${failureLimit - count} 次）`)
}

/**
 * Clears the traces of earlier failures after a right password. An upgrade stores the new hash and
 * resets the counters in one update; without either need nothing is written.
 */
async function settleAccount(account: Account, password: string, needUpgrade: boolean) {
  if (needUpgrade) {
    await dbRun(
      'UPDATE employees SET password = ?, failed_attempts = 0, locked_until = NULL WHERE id = ?',
      [await hashPassword(password), account.id],
    )
  } else if (account.failed_attempts || account.locked_until) {
    await writeCounters(account.id, 0, null)
  }
}

export async function login(username: string, password: string): Promise<SignInResult> {
  try {
    const reply = await dbGet<Account>('SELECT * FROM employees WHERE username = ?', [username])
    if (!reply.success) return refused(reply.error)
    const account = reply.data
    if (!account) {
      await logFailure(`登录失败：用户名 ${username} 不存在`)
      return refused('用户名或密码错误')
    }
    // Status and lock are settled before the password is verified, so a disabled or locked account
    // gets the same answer for a right password as for a wrong one.
    if (account.status !== 1) {
      await logFailure(`登录失败：账号 ${username} 已停用`)
      return refused('账号已停用，请联系管理员')
    }
    // Awaited here, as a bare `return` would let a rejection slip past the catch below.
    if (isLocked(account)) return await refuseLocked(account)
    const { valid, needUpgrade } = await verifyPassword(password, account.password)
    if (!valid) return await countFailure(account)

    await settleAccount(account, password, needUpgrade)
    const mustChangePassword = account.must_change_password === 1
    useSignedIn().setUser(userOf(account), { mustChange: mustChangePassword })
    // Writing the entry can't fail the sign-in, since the log writer catches its own errors.
    await logLogin(account.id, account.name)
    return { success: true, message: '登录成功', mustChangePassword }
  } catch (error) {
    console.error('登录失败:', error)
    return refused(messageOf(error))
  }
}

/**
 * The password of any active owner passes, whoever is signed in. A wrong one counts for each of
 * them as at sign-in, or it could be guessed here without end.
 */
export async function verifyOwnerPassword(password: string): Promise<SignInResult> {
  const sql = 'SELECT * FROM employees WHERE role = ? AND status = 1'
  const owners = await dbQuery<Account>(sql, [OWNER])
  if (!owners.success) return refused(owners.error)
  if (!owners.data.length) return refused('未找到在职老板账号，无法验证')

  const action = '老板密码验证失败'
  // A locked owner's password doesn't pass, and further attempts aren't counted for them.
  const open = owners.data.filter((owner) => !isLocked(owner))
  if (!open.length) return refuseLocked(owners.data[0], action)
  // All open owners are tried before any failure is counted, so the second owner's password
  // doesn't count against the first.
  for (const owner of open) {
    if (!(await verifyPassword(password, owner.password)).valid) continue
    // An old hash is left as it is here; only `login` upgrades it.
    await settleAccount(owner, password, false)
    return { success: true, message: '' }
  }
  // The single replies, which would tell how many tries are left, are dropped for one common
  // message.
  for (const owner of open) await countFailure(owner, action)
  return refused('老板密码错误')
}

export async function logout(): Promise<void> {
  const store = useSignedIn()
  // Logged first, while the store still knows who is leaving.
  if (store.userInfo) await logLogout(store.userInfo.id, store.userInfo.name)
  store.setUser(null)
}

/** Signs in again who was signed in last, if the account may still be used as it is. */
export async function checkLogin(): Promise<boolean> {
  const store = useSignedIn()
  try {
    const last = store.lastUser()
    if (!last) return false
    const { data: account } = await dbGet<Account>(
      `SELECT id, username, name, role, permissions, status, must_change_password
       FROM employees WHERE id = ?`,
      [last.id],
    )
    // An account still on its initial password isn't restored, so it has to go through `login`,
    // which reports that a change is due.
    const usable = account?.status === 1 && account.must_change_password !== 1
    store.setUser(usable ? userOf(account) : null)
    return usable
  } catch (error) {
    console.error('检查登录状态失败:', error)
    return false
  }
}

/** Replaces the initial password of who has just signed in; accounts still on one lend none. */
export async function replaceInitialPassword(password: string): Promise<Reply> {
  const store = useSignedIn()
  const user = store.userInfo
  if (!user) return { success: false, error: '请先登录' }

  const initial = await dbQuery<{ password: string }>(
    'SELECT password FROM employees WHERE id = ? OR must_change_password = 1',
    [user.id],
  )
  if (!initial.success) return { success: false, error: `密码修改失败：${initial.error}` }
  // Salted hashes can't be compared by a query, so the new password is verified against each row.
  for (const account of initial.data) {
    if ((await verifyPassword(password, account.password)).valid) {
      return { success: false, error: '请勿继续使用初始密码' }
    }
  }

  const written = await dbRun(
    'UPDATE employees SET password = ?, must_change_password = 0 WHERE id = ?',
    [await hashPassword(password), user.id],
  )
  if (!written.success) return { success: false, error: `密码修改失败：${written.error}` }
  // Cleared only after the write succeeded, so a failed change leaves the demand in place.
  store.mustChangePassword = false
  await addLog({
    module: '登录认证',
    action: '修改密码',
    content: `用户 ${user.name}（${user.username}）首次登录修改初始密码`,
  })
  return { success: true }
}
