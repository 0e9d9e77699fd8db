import './page.css';
import { createRoot } from 'react-dom/client';
import { installPageShell } from '../host/page-shell.ts';
import { Page } from './page.tsx';

installPageShell();
createRoot(document.getElementById('root') as HTMLElement).render(<Page />);
