import { useEffect, useEffectEvent, useState } from 'react'
import { ravvel } from './bridge'

interface Layer {
  order: number
  close: () => void
  submit: (() => void) | null
}

const layers: Layer[] = []
let opened = 0

/**
 * Escape closes the layer that was opened last, and only that one; Enter submits it. A layer is whatever lies over
 * the page: a dialog, a menu.
 */
export function useLayerKeys(onClose: () => void, onSubmit?: () => void): void {
  const close = useEffectEvent(onClose)
  const submit = useEffectEvent(() => onSubmit?.())
  const submits = Boolean(onSubmit)
  // Effects run from the inside out, so the order is taken when the layer is first drawn.
  const [order] = useState(() => ++opened)

  useEffect(() => {
    const layer: Layer = { order, close: () => close(), submit: submits ? () => submit() : null }
    if (layers.push(layer) === 1) window.addEventListener('keydown', onKeyDown)
    return () => {
      layers.splice(layers.indexOf(layer), 1)
      if (!layers.length) window.removeEventListener('keydown', onKeyDown)
    }
  }, [order, submits])
}

function onKeyDown(event: KeyboardEvent) {
  // What has handled a key may just have opened the layer that would take it again.
  if (event.isComposing || event.defaultPrevented) return
  const last = layers.reduce((top, layer) => (layer.order > top.order ? layer : top))
  if (event.key === 'Escape') {
    event.preventDefault()
    last.close()
  } else if (event.key === 'Enter' && last.submit && !usesEnter(event)) {
    event.preventDefault()
    last.submit()
  }
}

/** Enter belongs to buttons and links, unless one is a choice that is made already. It makes a new line in a text area unless the command key is held. */
function usesEnter(event: KeyboardEvent): boolean {
  const target = event.target as Element
  const command = ravvel.platform === 'darwin' ? event.metaKey : event.ctrlKey
  if (target.closest('textarea, [contenteditable="true"]')) return !command
  return Boolean(target.closest('button:not([role="radio"][aria-checked="true"]), a[href]'))
}
