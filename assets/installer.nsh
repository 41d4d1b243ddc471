!macro customInstall
  # Among the programs that can open PDFs; the one that opens them stays.
  WriteRegStr SHELL_CONTEXT "Software\Classes\Ravvel.pdf" "" "PDF document"
  WriteRegStr SHELL_CONTEXT "Software\Classes\Ravvel.pdf\DefaultIcon" "" "$appExe,0"
  WriteRegStr SHELL_CONTEXT "Software\Classes\Ravvel.pdf\shell\open\command" "" '"$appExe" "%1"'
  WriteRegNone SHELL_CONTEXT "Software\Classes\.pdf\OpenWithProgids" "Ravvel.pdf"
  System::Call "shell32::SHChangeNotify(i 0x08000000, i 0, p 0, p 0)"
!macroend

!macro customUnInstall
  DeleteRegValue SHELL_CONTEXT "Software\Classes\.pdf\OpenWithProgids" "Ravvel.pdf"
  DeleteRegKey SHELL_CONTEXT "Software\Classes\Ravvel.pdf"
  # An update uninstalls the old version first, and is to open at login as before.
  ${ifNot} ${isUpdated}
    DeleteRegValue HKCU "Software\Microsoft\Windows\CurrentVersion\Run" "${APP_ID}"
    DeleteRegValue HKCU "Software\Microsoft\Windows\CurrentVersion\Explorer\StartupApproved\Run" "${APP_ID}"
  ${endIf}
!macroend
