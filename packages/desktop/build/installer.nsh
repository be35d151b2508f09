; An update removes the old application before it unpacks the new one: what can't succeed has to end before that.
!macro customInit
  !ifdef APP_ARM64
    ${IfNot} ${IsNativeARM64}
      MessageBox MB_ICONSTOP "此安装程序仅适用于 ARM 处理器。This installer is for ARM processors only."
      Quit
    ${EndIf}
  !endif
  ; For a while the packed files and a second copy of the unpacked ones need room as well.
  !define /math NEEDED_MB ${ESTIMATED_SIZE} / 600
  System::Call 'kernel32::GetDiskFreeSpaceEx(t "$TEMP", *l .r0, p 0, p 0) i .r1'
  System::Int64Op $0 / 1048576
  Pop $0
  ${If} $1 <> 0
  ${AndIf} $0 < ${NEEDED_MB}
    MessageBox MB_ICONSTOP "$(^SpaceRequired)${NEEDED_MB} MB$\n$(^SpaceAvailable)$0 MB ($TEMP)"
    Quit
  ${EndIf}
!macroend
