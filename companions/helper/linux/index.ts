import { runHelper } from '../helper'
import { xSystem } from './x11/system'

void runHelper(xSystem())
