import { yuanText } from '@/common/money'
import { formatDate } from '@/ui/lib/format'
import type { MemberRow } from '@/ui/lib/members/memberList'
import { activityTone } from '@/ui/lib/members/standing'

/** One thing that the list tells of a member. */
interface Fact {
  label: string
  width: number
  align?: 'right'
  /** Absent where the table draws more than a text. */
  text?: (row: MemberRow) => string | number | null
  look?: (row: MemberRow) => string
}

const id: Fact = { label: 'ID', width: 76, text: (row) => row.id }
const phone: Fact = { label: '手机号', width: 122, text: (row) => row.phone }
const name: Fact = { label: '姓名', width: 90, text: (row) => row.name }
export const tags: Fact = { label: '会员标签', width: 118 }
export const level: Fact = { label: '等级', width: 150 }
const balance: Fact = {
  label: '储值余额',
  width: 102,
  align: 'right',
  text: (row) => yuanText(row.balance),
}
const points: Fact = { label: '积分', width: 76, align: 'right', text: (row) => row.points }
const spent: Fact = {
  label: '累计消费',
  width: 106,
  align: 'right',
  text: (row) => yuanText(row.total_consume),
}
const visits: Fact = {
  label: '消费次数',
  width: 84,
  align: 'right',
  text: (row) => row.visit_count,
}
const birthday: Fact = { label: '生日', width: 106, text: (row) => row.birthday || '-' }
const lastSeen: Fact = {
  label: '最近消费',
  width: 84,
  text: ({ last_transaction_date: last }) => formatDate(last, 'MM-DD') || '从未消费',
  look: ({ last_transaction_date: last }) => (last ? `text-${activityTone(last)}` : 'note'),
}
const joined: Fact = {
  label: '注册时间',
  width: 150,
  text: (row) => formatDate(row.created_at, 'YYYY-MM-DD HH:mm'),
}

export const singleColumns = [
  id,
  phone,
  name,
  tags,
  level,
  balance,
  points,
  spent,
  visits,
  birthday,
  lastSeen,
  joined,
].map((fact) => [fact])

/** Two lines to a cell, which the level needs anyway: so all of it fits a till's screen. */
export const pairedColumns = [
  [name, phone],
  [tags],
  [level],
  [balance, points],
  [spent, visits],
  [lastSeen, birthday],
  [joined, id],
]
