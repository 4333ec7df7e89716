import { computed, onScopeDispose, reactive, ref, shallowRef } from 'vue'
import type { Id } from '@/common/id'
import { refuse, succeed } from '@/ui/core/actions'
import { changeTables } from '@/ui/core/tableChanges'
import {
  arrangeInRows,
  dragged,
  resized,
  saveLayoutStatements,
  toBox,
  type Box,
  type Offset,
} from '@/ui/lib/tables/layout'
import type { Table } from '@/ui/lib/tables/table'
import { logged } from './tableActions'

const addsToSelection = (event: MouseEvent) => event.ctrlKey || event.metaKey

/** A working copy of the floor; nothing is written before `save`. */
export function useLayoutEditor() {
  /** As they were at the opening, in the order of `boxes`. */
  const tables = shallowRef<Table[]>([])
  const boxes = ref<Box[]>([])
  const selection = reactive(new Set<Id>())
  const selected = computed(() =>
    [...selection].map((id) => boxes.value.find((box) => box.id === id)!),
  )
  const view = reactive({ snaps: false, showsGrid: true, grid: 20, zoom: 1 })

  function open(present: Table[]) {
    selection.clear()
    tables.value = present
    boxes.value = present.map(toBox)
  }

  let gesture = new AbortController()
  let hasMoved = false
  onScopeDispose(() => gesture.abort())

  function follow(press: PointerEvent, move: (by: Offset) => void) {
    gesture.abort()
    gesture = new AbortController()
    hasMoved = false
    const { signal } = gesture
    const onMove = ({ clientX, clientY }: PointerEvent) => {
      const [x, y] = [clientX - press.clientX, clientY - press.clientY]
      // A finger is never quite still, and a tap must not shift the table.
      hasMoved ||= Math.hypot(x, y) > 3
      if (hasMoved) move({ x: x / view.zoom, y: y / view.zoom })
    }
    addEventListener('pointermove', onMove, { signal })
    for (const end of ['pointerup', 'pointercancel'])
      addEventListener(end, () => gesture.abort(), { signal })
  }

  function selectAlone(box: Box) {
    selection.clear()
    selection.add(box.id)
  }

  function startDrag(box: Box, press: PointerEvent) {
    if (!addsToSelection(press) && !selection.has(box.id)) selectAlone(box)
    const group = selected.value
    const [pulled, ...before] = [box, ...group].map((each) => ({ ...each }))
    follow(press, (by) =>
      dragged(pulled, before, by, view.snaps ? view.grid : 1).forEach((place, index) =>
        Object.assign(group[index], place),
      ),
    )
  }

  function startResize(box: Box, press: PointerEvent) {
    const before = { ...box }
    follow(press, (by) => Object.assign(box, resized(before, by)))
  }

  function click(box: Box, event: MouseEvent) {
    // The click that ends a drag would break up the group.
    if (hasMoved) return
    if (!addsToSelection(event)) selectAlone(box)
    else if (!selection.delete(box.id)) selection.add(box.id)
  }

  function arrange() {
    arrangeInRows(boxes.value)
    succeed('自动排列完成')
  }

  function align(word: string, alignBoxes: (boxes: Box[]) => void) {
    if (!selection.size) return void refuse('请先选择要对齐的桌台')
    alignBoxes(selected.value)
    succeed(`已${word} ${selection.size} 个桌台`)
  }

  const restyle = (look: Partial<Box>) => selected.value.forEach((box) => Object.assign(box, look))

  const save = () =>
    changeTables({
      write: saveLayoutStatements(tables.value, boxes.value),
      failure: '保存布局失败：',
      success: '布局保存成功',
      log: logged('编辑布局', `保存了桌台布局，共 ${boxes.value.length} 个桌台`),
    })

  return {
    ...{ tables, boxes, selection, selected, view },
    ...{ open, startDrag, startResize, click, arrange, align, restyle, save },
  }
}
