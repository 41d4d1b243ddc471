import { Fragment, type ReactNode } from 'react'

/** A sentence with elements in it, as `tParts` answers it. */
export const Pieces = ({ children }: { children: ReactNode }) =>
  Array.isArray(children)
    ? children.map((piece, place) => <Fragment key={place}>{piece}</Fragment>)
    : children
