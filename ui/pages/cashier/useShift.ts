/*
 * Holds the open shift, the figures of its sales and the cash count, and opens, closes and prints
 * it. load() fills the state; expected cash and difference are then computed from shift, figures
 * and count, so they follow each change of these. Closing reads the figures once more before it
 * writes, because sales may go on while the cash is counted. Opening and closing call onChanged
 * only after their transaction has succeeded.
 */
import { computed, reactive, shallowRef } from 'vue'
import type { Id } from '@/common/id'
import { roundTo } from '@/common/money'
import { localNow } from '@/common/time'
import { fail, failWithError, refuse, succeed } from '@/ui/core/actions'
import { useBusy } from '@/ui/core/busy'
import { dbGet, dbQuery, dbTransaction } from '@/ui/core/database'
import { useLoad } from '@/ui/core/loading'
import { dispatchPrint } from '@/ui/core/printing/printJobs'
import { getActivePrinter } from '@/ui/core/printing/printSetup'
import { getCurrentOperatorId, getCurrentOperatorName } from '@/ui/core/staff/user'
import { buildShiftReportHtml, buildShiftReportLines } from '@/ui/lib/shifts/shiftReport'
import {
  closeShiftStatements,
  describeOpeningFailure,
  expectedCash,
  needsReason,
  openShiftSql,
  openShiftStatements,
  readShiftFigures,
  shiftHistorySql,
  type Shift,
  type ShiftFigures,
} from '@/ui/lib/shifts/shifts'
import { readActiveEmployees } from '@/ui/lib/staff/employees'

/**
 * A function, so that the operator is read when a shift is opened or closed, not when the page is
 * set up.
 */
const operator = () => ({
  operatorId: getCurrentOperatorId(),
  operatorName: getCurrentOperatorName(),
})

/** The open shift, with the counting of its cash, and the shifts before it. */
export function useShift(onChanged: () => void) {
  const shift = shallowRef<Shift | null>(null)
  const figures = shallowRef<ShiftFigures | null>(null)
  const history = shallowRef<Shift[]>([])
  const { data: employees, load: loadEmployees } = useLoad(
    '员工列表加载失败：',
    () => readActiveEmployees(dbQuery),
    [],
  )

  const opening = reactive<{ shiftType: string; reserve?: number }>({
    shiftType: '早班',
    reserve: 500,
  })
  const closing = reactive({
    actualCash: undefined as number | undefined,
    differenceReason: '',
    endEmployeeId: null as Id | null,
    remark: '',
  })

  // Zero while there is no shift or its figures couldn't be read.
  const expected = computed(() =>
    shift.value && figures.value ? expectedCash(shift.value, figures.value.stats) : 0,
  )
  // An empty count is taken as 0 here, which shows the whole expected cash as missing; closeShift
  // refuses an empty count before it uses this. With 588 expected and 495 counted the result is
  // -93.
  const difference = computed(() => roundTo((closing.actualCash ?? 0) - expected.value))

  /** Null after a failure, which is told: no cash is counted against half of the figures. */
  const readFigures = (open: Shift, failure: string) =>
    readShiftFigures(dbQuery, open, localNow()).catch((error) => {
      // The catch turns a thrown error into null, so callers have to check for null and need no
      // try of their own.
      failWithError(failure, error)
      return null
    })

  async function loadCurrentShift() {
    const reply = await dbGet<Shift>(openShiftSql)
    if (!reply.success) return fail('读取班次失败: ', reply.error)
    const open = reply.data ?? null
    figures.value = open && (await readFigures(open, '读取班次数据失败: '))
    shift.value = open
    // This must come after figures and shift are set, since expected is computed from both. The
    // count starts at the expected amount, so an untouched form shows no difference. Each reload
    // discards what was typed.
    Object.assign(closing, {
      actualCash: expected.value,
      differenceReason: '',
      endEmployeeId: null,
      remark: '',
    })
  }

  async function loadShiftHistory() {
    const reply = await dbQuery<Shift>(shiftHistorySql)
    // A failed read leaves the list as it was and isn't told.
    if (reply.success) history.value = reply.data
  }

  const [openShift, isOpening] = useBusy(async () => {
    // The database is asked again, as the shift held by the page may be out of date. If this read
    // fails, opening goes on, and the transaction's reply decides.
    const open = await dbGet(openShiftSql)
    if (open.success && open.data) {
      refuse('已有进行中的班次，请先结束')
      return loadCurrentShift()
    }
    // A reserve of 0 is accepted; only an empty field is refused.
    if (opening.reserve == null) return refuse('请输入备用金')
    if (getCurrentOperatorId() === null) {
      return fail('', '登录状态已失效，请重新登录后再开班')
    }
    const { shiftType, reserve } = opening
    const reply = await dbTransaction(
      openShiftStatements({ shiftType, reserve, now: localNow(), ...operator() }),
    )
    if (!reply.success) return fail('', describeOpeningFailure(reply.error))
    succeed('班次已开始')
    await loadCurrentShift()
    onChanged()
  })

  const [closeShift, isClosing] = useBusy(async () => {
    const open = shift.value
    const { actualCash, endEmployeeId, remark } = closing
    if (!open) return
    if (actualCash == null) return refuse('请输入实际现金')
    const askForReason = () => refuse('存在现金差异，请填写差异原因（关班后不可补录）')
    // Keeps the difference that was on screen when the button was pressed, to compare it with the
    // one after the figures are read again.
    const explained = difference.value
    if (needsReason(explained, closing.differenceReason)) return askForReason()

    // Payments stored since the last load must count in the closing record. If they can't be read,
    // the shift stays open and the form keeps its input.
    const latest = await readFigures(open, '结束班次失败: ')
    if (!latest) return
    // Setting the figures recomputes difference at once, so the lines below see the new value. A
    // sale of 88 in cash, for example, turns -5 into -93.
    figures.value = latest
    // A reason stands for the difference that it was typed for.
    if (difference.value !== explained) closing.differenceReason = ''
    // The second check catches a difference that arose or changed just now. The user then sees the
    // new amount and has to press again with a fresh reason.
    if (needsReason(difference.value, closing.differenceReason)) return askForReason()

    // The figures passed are the ones just checked, and the reason is taken from the form only
    // now, since it may have been cleared above.
    const reply = await dbTransaction(
      closeShiftStatements({
        shift: open,
        figures: latest,
        actualCash,
        differenceReason: closing.differenceReason,
        endEmployeeId,
        remark,
        ...operator(),
      }),
    )
    if (!reply.success) return fail('结束班次失败: ', reply.error)
    succeed('班次已结束')
    // Without a shift the expected cash falls to 0 and printShiftReport does nothing, so the
    // report has to be printed before closing.
    shift.value = null
    await loadShiftHistory()
    onChanged()
  })

  const [printShiftReport, printing] = useBusy(async () => {
    if (!shift.value || !figures.value) return
    const printer = await getActivePrinter('cashier')
    // Both forms of the report are built from the same values, so they carry the same time.
    const report = [shift.value, figures.value.stats, localNow()] as const
    const html = buildShiftReportHtml(...report)
    const page = { html, pageSize: printer?.paper_size, dpi: printer?.dpi }
    const { print } = window.mensaro
    try {
      if (printer) {
        const { print_mode, device_name: printerName } = printer
        const notice = buildShiftReportLines(...report)
        // An empty or missing print mode counts as html. That way goes to the named printer as a
        // page; any other mode sends the report as lines through dispatchPrint.
        const reply = await ((print_mode || 'html') === 'html'
          ? print.receipt({ ...page, printerName })
          : dispatchPrint({ printer, printType: 'notice', notice }))
        // A reply without success leads on to the print below, while a thrown error skips it and
        // ends in the catch.
        if (reply.success) return succeed('打印成功')
        console.error('小票机打印失败，回退系统打印:', reply.error)
      }
      // Without a printer's name the system asks for one.
      const reply = await print.receipt(page)
      if (!reply.success) fail('打印失败：', reply.error)
    } catch (error) {
      failWithError('打印失败：', error)
    }
  })

  return {
    shift,
    figures,
    history,
    employees,
    busy: computed(() => isOpening.value || isClosing.value),
    printing,
    opening,
    closing,
    expected,
    difference,
    // The three reads don't depend on each other and run side by side.
    load: () => Promise.all([loadCurrentShift(), loadShiftHistory(), loadEmployees()]),
    openShift,
    closeShift,
    printShiftReport,
  }
}
