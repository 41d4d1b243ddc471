/*
 * Lets a person pick one of several values, either from radios that stand side by side or from a
 * menu behind a button. The caller holds the chosen value: a pick goes out through a callback, and
 * the choice shown changes when the new value comes back in. The radio group knows its members by
 * their role in the DOM, not by props, so it works for any children that render such elements.
 */
import './choice.css'
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { Icon, type IconName } from './icons'
import { Menu, MenuItem } from './menu'

interface GroupProps {
  label: string
  className?: string
  test?: string
  /** Elements with the role "radio". */
  children: ReactNode
}

/** One of several: a single stop for the Tab key, from which the arrow keys choose. */
export function RadioGroup({ label, className, test, children }: GroupProps) {
  const group = useRef<HTMLDivElement>(null)
  // Runs after every render, having no dependency list, because the Tab stop follows whichever
  // radio is now checked. With none checked the first radio gets it, so the group can still be
  // reached by keyboard.
  useLayoutEffect(() => {
    const radios = radiosIn(group.current!)
    const stop = radios.find((it) => it.ariaChecked === 'true') ?? radios[0]
    for (const radio of radios) radio.tabIndex = radio === stop ? 0 : -1
  })
  return (
    <div
      ref={group}
      role="radiogroup"
      aria-label={label}
      className={className}
      data-test={test}
      onKeyDown={chooseByKey}
    >
      {children}
    </div>
  )
}

/**
 * Read afresh at each use and in document order, which is the order the arrow keys follow.
 */
const radiosIn = (group: HTMLElement) => [...group.querySelectorAll<HTMLElement>('[role="radio"]')]

function chooseByKey(event: KeyboardEvent<HTMLElement>): void {
  // Any other key gives undefined here, and an event from something that isn't itself a radio
  // gives place -1; both are left to the browser.
  const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[event.key]
  const radios = radiosIn(event.currentTarget)
  const place = radios.indexOf(event.target as HTMLElement)
  if (!step || place < 0) return
  event.preventDefault()
  // Adding the length keeps the remainder from going negative: of three radios, Up on the first
  // gives (0 - 1 + 3) % 3 = 2, the last.
  const next = radios[(place + step + radios.length) % radios.length]!
  next.focus()
  // The click runs the radio's own handler, so a choice by key takes the same path as one by
  // pointer.
  next.click()
}

interface Choice<Value extends string> {
  value: Value
  label: string
  icon?: IconName
  test?: string
  /** For a label in another language than the interface's. */
  lang?: string
}

interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  choices: ReadonlyArray<Choice<Value>>
  onPick: (value: Value) => void
  /** Draws something around a choice, such as a hint. */
  wrap?: (value: Value, label: string) => ReactNode
}

/** A few short choices beside each other. */
export function Segmented<Value extends string>(props: ChoiceProps<Value>) {
  const { label, value, choices, onPick, wrap } = props
  return (
    <RadioGroup label={label} className="segmented">
      {choices.map((it) => (
        // biome-ignore lint/a11y/useSemanticElements: an input can't hold an icon.
        <button
          key={it.value}
          type="button"
          role="radio"
          aria-checked={it.value === value}
          data-test={it.test}
          onClick={() => onPick(it.value)}
        >
          {it.icon && <Icon name={it.icon} size={14} />}
          {wrap ? wrap(it.value, it.label) : it.label}
        </button>
      ))}
    </RadioGroup>
  )
}

interface SelectProps<Value extends string> extends Omit<ChoiceProps<Value>, 'wrap'> {
  test?: string
}

/** A button with the current choice, which opens the menu of all. */
export function Select<Value extends string>({ label, value, choices, onPick, test }: SelectProps<Value>) {
  const [open, setOpen] = useState(false)
  const trigger = useRef<HTMLButtonElement>(null)
  // A value that is not among the choices leaves this undefined; the button then shows the value
  // itself.
  const current = choices.find((it) => it.value === value)
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="select"
        aria-haspopup="menu"
        aria-expanded={open}
        aria-label={`${label}: ${current?.label ?? value}`}
        data-test={test}
        onClick={() => setOpen(!open)}
      >
        <span className="label" lang={current?.lang}>
          {current?.label ?? value}
        </span>
        <Icon name="chevronDown" size={14} />
      </button>
      {open && (
        <Menu trigger={trigger} label={label} onClose={() => setOpen(false)}>
          {choices.map((it) => (
            <MenuItem
              key={it.value}
              checked={it.value === value}
              test={it.test}
              onClick={() => {
                setOpen(false)
                onPick(it.value)
              }}
            >
              <span lang={it.lang}>{it.label}</span>
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  )
}
