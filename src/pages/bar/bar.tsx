import { useEffect, useState } from 'react'
import { READY_VIEW } from '../../shared/ipc'
import { ravvel } from '../kit/bridge'

export function Bar() {
  const [view, setView] = useState(READY_VIEW)
  useEffect(() => ravvel.bar.onView(setView), [])

  return (
    <div className="bar">
      <div className="pill" data-phase={view.phase} />
    </div>
  )
}
